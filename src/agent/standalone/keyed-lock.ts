/** Runs the tasks of each key one at a time, in the order of the calls. Not reentrant. */
export class KeyedLock {
  private readonly tails = new Map<string, Promise<unknown>>();

  /** A task's failure goes to its own caller; the next task runs all the same. */
  async withLock<Value>(key: string, task: () => Value | Promise<Value>): Promise<Value> {
    const result = Promise.allSettled([this.tails.get(key)]).then(task);
    this.tails.set(key, result);
    try {
      return await result;
    } finally {
      if (this.tails.get(key) === result) this.tails.delete(key);
    }
  }
}
