/** Seeded randomness (mulberry32): the same seed gives the same walk. */
export class Dice {
  constructor(private state: number) {}

  /** From 0 up to, but not including, `limit`. */
  below(limit: number): number {
    this.state = (this.state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(this.state ^ (this.state >>> 15), this.state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return Math.floor((((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32) * limit);
  }

  chance(percent: number): boolean {
    return this.below(100) < percent;
  }

  pick<T>(choices: readonly T[]): T | undefined {
    return choices[this.below(choices.length)];
  }

  /** Picks a row of a table, each as often as its weight says. */
  weighted<T extends { readonly weight: number }>(table: Readonly<Record<string, T>>): [string, T] {
    const rows = Object.entries(table);
    let left = this.below(rows.reduce((sum, [, { weight }]) => sum + weight, 0));
    for (const row of rows) {
      left -= row[1].weight;
      if (left < 0) return row;
    }
    throw new Error("The table is empty.");
  }
}
