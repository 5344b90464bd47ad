const END: IteratorReturnResult<undefined> = { done: true, value: undefined };

/** Hands events from a producer that never waits to one consumer, and ends with a result. */
export class EventStream<Event, Result> implements AsyncIterable<Event> {
  protected done = false;
  private readonly queued = new FifoQueue<IteratorYieldResult<Event>>();
  private readonly readers = new FifoQueue<(step: IteratorResult<Event, undefined>) => void>();
  private readonly finalResult: Promise<Result>;
  private resolveResult: (result: Result) => void = () => {};

  constructor(
    private readonly isComplete: (event: Event) => boolean,
    private readonly extractResult: (event: Event) => Result,
  ) {
    this.finalResult = new Promise((resolve) => {
      this.resolveResult = resolve;
    });
  }

  /** Events after the terminal one are dropped. */
  push(event: Event): void {
    if (this.done) return;
    if (this.isComplete(event)) {
      this.settle(this.extractResult(event));
      this.done = true;
    }
    const step = { done: false, value: event } as const;
    const reader = this.readers.dequeue();
    if (reader) reader(step);
    else this.queued.enqueue(step);
  }

  /** Events that are still queued stay readable. */
  end(result?: Result): void {
    if (result !== undefined) this.settle(result);
    this.done = true;
    while (this.readers.length > 0) this.readers.dequeue()?.(END);
  }

  /** Settles only through a terminal event or `end` with a result, whichever comes first. */
  result(): Promise<Result> {
    return this.finalResult;
  }

  protected settle(result: Result): void {
    this.resolveResult(result);
  }

  [Symbol.asyncIterator](): AsyncIterator<Event, undefined> {
    return {
      next: () => {
        const step = this.queued.dequeue() ?? (this.done ? END : undefined);
        return step ? Promise.resolve(step) : new Promise((read) => this.readers.enqueue(read));
      },
    };
  }
}

/** A queue with amortised constant cost; `Array.shift` moves every item of a long list. */
class FifoQueue<Item> {
  private incoming: Item[] = [];
  private outgoing: Item[] = [];

  get length(): number {
    return this.incoming.length + this.outgoing.length;
  }

  enqueue(item: Item): void {
    this.incoming.push(item);
  }

  dequeue(): Item | undefined {
    if (this.outgoing.length === 0 && this.incoming.length > 0) {
      this.outgoing = this.incoming.reverse();
      this.incoming = [];
    }
    return this.outgoing.pop();
  }
}
