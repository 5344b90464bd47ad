/**
 * Gives each work, library or shared file to one task at a time, in the order in which they came.
 *
 * A task may wait for one of another key, never for one of its own: that would wait for itself.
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

/** A failure belongs to whoever asked for the task; the next one runs all the same. */
function ignore(): void {}
