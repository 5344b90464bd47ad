/** A queue with amortised constant cost; `Array.shift` moves every item of a long list. */
export class FifoQueue<Item> {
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
