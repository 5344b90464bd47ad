/** Evicts the least recently used entries when their total weight would exceed the budget. */
export class LruCache<T> {
  /** Least recently used first. */
  private readonly entries = new Map<string, { readonly value: T; readonly weight: number }>();
  private budget: number;
  private weight = 0;

  constructor(budget: number) {
    this.budget = budget;
  }

  /** Does not count as a use. */
  peek(key: string): T | undefined {
    return this.entries.get(key)?.value;
  }

  get(key: string): T | undefined {
    const entry = this.entries.get(key);
    if (entry === undefined) return undefined;
    this.entries.delete(key); // reinserting marks it as most recently used
    this.entries.set(key, entry);
    return entry.value;
  }

  /** A value heavier than the whole budget is not cached. */
  put(key: string, value: T, weight = 1): void {
    if (weight > this.budget) return;
    this.delete(key);
    for (const oldest of this.entries.keys()) {
      if (this.weight + weight <= this.budget) break;
      this.delete(oldest);
    }
    this.entries.set(key, { value, weight });
    this.weight += weight;
  }

  /** Raises the budget; never lowers it. */
  growTo(budget: number): void {
    this.budget = Math.max(this.budget, budget);
  }

  delete(key: string): void {
    this.weight -= this.entries.get(key)?.weight ?? 0;
    this.entries.delete(key);
  }
}
