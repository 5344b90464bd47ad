/**
 * A lock for each key (a work, library or shared file): its tasks run one at a time, in order. It
 * is not reentrant: a task that waits for another task of its own key deadlocks.
 */
export class ProjectOperationQueue {
  private readonly tails = new Map<string, Promise<void>>();

  enqueue<T>(key: string, task: () => T | Promise<T>): Promise<T> {
    const result = (this.tails.get(key) ?? Promise.resolve()).then(task);
    const tail: Promise<void> = result.then(ignore, ignore).then(() => {
      if (this.tails.get(key) === tail) this.tails.delete(key);
    });
    this.tails.set(key, tail);
    return result;
  }
}

/** A failure goes to the task's caller; the next task runs all the same. */
function ignore(): void {}
