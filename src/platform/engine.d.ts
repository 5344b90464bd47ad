// What the phone's engine has, or `polyfills.ts` adds, beyond the `lib` list of tsconfig.json.
// TypeScript's own "ES2023.Array" would also offer these on typed arrays, where Hermes lacks them.

export {};

declare global {
  interface ReadonlyArray<T> {
    findLast<S extends T>(test: (value: T, index: number) => value is S): S | undefined;
    findLast(test: (value: T, index: number) => unknown): T | undefined;
    findLastIndex(test: (value: T, index: number) => unknown): number;
    toReversed(): T[];
    toSorted(compare?: (a: T, b: T) => number): T[];
    toSpliced(start: number, deleteCount?: number, ...items: T[]): T[];
    with(index: number, value: T): T[];
  }

  interface Array<T> {
    findLast<S extends T>(test: (value: T, index: number) => value is S): S | undefined;
    findLast(test: (value: T, index: number) => unknown): T | undefined;
    findLastIndex(test: (value: T, index: number) => unknown): number;
    toReversed(): T[];
    toSorted(compare?: (a: T, b: T) => number): T[];
    toSpliced(start: number, deleteCount?: number, ...items: T[]): T[];
    with(index: number, value: T): T[];
  }
}
