/** Keeps the values that were used last, as many as weigh no more than the budget together. */
export class WeightedCache<T> {
  private readonly budget: number;
  private readonly entries = new Map<string, { readonly value: T; readonly weight: number }>();
  private weight = 0;

  constructor(budget: number) {
    this.budget = budget;
  }

  get(key: string): T | undefined {
    const entry = this.entries.get(key);
    if (entry === undefined) return undefined;
    this.entries.delete(key); // and back in, as the one used last
    this.entries.set(key, entry);
    return entry.value;
  }

  put(key: string, value: T, weight: number): void {
    if (weight > this.budget) return;
    this.drop(key);
    for (const oldest of this.entries.keys()) {
      if (this.weight + weight <= this.budget) break;
      this.drop(oldest);
    }
    this.entries.set(key, { value, weight });
    this.weight += weight;
  }

  private drop(key: string): void {
    this.weight -= this.entries.get(key)?.weight ?? 0;
    this.entries.delete(key);
  }
}
