// What Node may have and the phone's engine (Hermes 250829098, React Native 0.85) lacks.

const typedArray: object = Object.getPrototypeOf(Uint8Array.prototype);
const iterator: object = Object.getPrototypeOf(Object.getPrototypeOf([].values()));

const MISSING: readonly (readonly [owner: object, names: string])[] = [
  [Array.prototype, "toSorted"],
  [Array, "fromAsync"],
  [typedArray, "toSorted toReversed with"],
  [Object, "groupBy"],
  [Map, "groupBy"],
  [Promise, "withResolvers try"],
  [iterator, "map filter take drop flatMap reduce toArray forEach some every find"],
  [RegExp, "escape"],
  [Uint8Array, "fromBase64 fromHex"],
  [Uint8Array.prototype, "toBase64 toHex setFromBase64 setFromHex"],
  [ArrayBuffer.prototype, "resize transfer transferToFixedLength"],
  [Intl, "Segmenter"],
  [globalThis, "Iterator"],
];

/** Call it before the app's polyfills are loaded. */
export function removeWhatThePhoneLacks(): void {
  for (const [owner, names] of MISSING) {
    for (const name of names.split(" ")) Reflect.deleteProperty(owner, name);
  }
}
