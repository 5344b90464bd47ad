/** Each byte of a slice is an argument of one call, and their number is limited. */
const SLICE_BYTES = 8192;

export function toBase64(bytes: Uint8Array): string {
  const slices: string[] = [];
  for (let at = 0; at < bytes.length; at += SLICE_BYTES) {
    slices.push(String.fromCharCode(...bytes.subarray(at, at + SLICE_BYTES)));
  }
  return btoa(slices.join(""));
}
