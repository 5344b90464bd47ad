/** The SHA-256 digest: 32 bytes. */
export function sha256(bytes: Uint8Array): Uint8Array {
  const hash = new Int32Array(INITIAL_HASH);
  const wholeBlocks = bytes.length - (bytes.length % BLOCK);
  if (wholeBlocks > 0) addBlocks(hash, new DataView(bytes.buffer, bytes.byteOffset), wholeBlocks);
  addBlocks(hash, ending, fillEnding(bytes, wholeBlocks));

  const digest = new Uint8Array(32);
  for (let at = 0; at < 32; at++) digest[at] = (hash[at >> 2] ?? 0) >>> (24 - 8 * (at & 3));
  return digest;
}

/** The form in which digests are stored, compared and used in names: lower-case hexadecimal. */
export function sha256Hex(bytes: Uint8Array): string {
  return toHex(sha256(bytes));
}

export function toHex(digest: Uint8Array): string {
  for (let at = 0; at < 32; at++) {
    const byte = digest[at] ?? 0;
    digits[2 * at] = HEX_DIGITS.charCodeAt(byte >> 4);
    digits[2 * at + 1] = HEX_DIGITS.charCodeAt(byte & 15);
  }
  return String.fromCharCode(...digits); // decoded at once, since concatenation would leave a rope of 32 strings
}

export function utf8Encode(text: string): Uint8Array<ArrayBuffer> {
  return encoder.encode(text);
}

/** Gives back every character, a leading byte order mark too. */
export function utf8Decode(bytes: Uint8Array): string {
  return new TextDecoder("utf-8", { ignoreBOM: true }).decode(bytes);
}

const encoder = new TextEncoder();
const HEX_DIGITS = "0123456789abcdef";
const digits = Array.from({ length: 64 }, () => 0);

const BLOCK = 64;
const LENGTH_FIELD = 8;

// Fractions of the square roots of the first 8 primes, and of the cube roots of the first 64.
// biome-ignore format: eight a row
const INITIAL_HASH = new Int32Array([
  0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a, 0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19,
]);
// biome-ignore format: eight a row
const ROUND_CONSTANTS = new Int32Array([
  0x428a2f98, 0x71374491, 0xb5c0fbcf, 0xe9b5dba5, 0x3956c25b, 0x59f111f1, 0x923f82a4, 0xab1c5ed5,
  0xd807aa98, 0x12835b01, 0x243185be, 0x550c7dc3, 0x72be5d74, 0x80deb1fe, 0x9bdc06a7, 0xc19bf174,
  0xe49b69c1, 0xefbe4786, 0x0fc19dc6, 0x240ca1cc, 0x2de92c6f, 0x4a7484aa, 0x5cb0a9dc, 0x76f988da,
  0x983e5152, 0xa831c66d, 0xb00327c8, 0xbf597fc7, 0xc6e00bf3, 0xd5a79147, 0x06ca6351, 0x14292967,
  0x27b70a85, 0x2e1b2138, 0x4d2c6dfc, 0x53380d13, 0x650a7354, 0x766a0abb, 0x81c2c92e, 0x92722c85,
  0xa2bfe8a1, 0xa81a664b, 0xc24b8b70, 0xc76c51a3, 0xd192e819, 0xd6990624, 0xf40e3585, 0x106aa070,
  0x19a4c116, 0x1e376c08, 0x2748774c, 0x34b0bcb5, 0x391c0cb3, 0x4ed8aa4a, 0x5b9cca4f, 0x682e6ff3,
  0x748f82ee, 0x78a5636f, 0x84c87814, 0x8cc70208, 0x90befffa, 0xa4506ceb, 0xbef9a3f7, 0xc67178f2,
]);

// A shared buffer: allocating one for each call takes longer than hashing an id.
const ending = new DataView(new ArrayBuffer(2 * BLOCK));
const endingBytes = new Uint8Array(ending.buffer);

/** What remains after the last whole block, then a single 1 bit, zeros and the length in bits. */
function fillEnding(bytes: Uint8Array, from: number): number {
  const rest = bytes.length - from;
  const end = rest + 1 + LENGTH_FIELD <= BLOCK ? BLOCK : 2 * BLOCK;
  endingBytes.fill(0);
  endingBytes.set(from === 0 ? bytes : bytes.subarray(from));
  ending.setUint8(rest, 0x80);
  ending.setUint32(end - 8, bytes.length / 2 ** 29);
  ending.setUint32(end - 4, bytes.length << 3);
  return end;
}

const words = new Int32Array(64);

/** Runs whole blocks through the 64 rounds. */
function addBlocks(hash: Int32Array, blocks: DataView, end: number): void {
  // biome-ignore format: rows of one form under each other
  for (let at = 0; at < end; at += BLOCK) {
    for (let index = 0; index < 16; index++) words[index] = blocks.getInt32(at + 4 * index);
    for (let index = 16; index < 64; index++) {
      const x = words[index - 15] ?? 0, y = words[index - 2] ?? 0;
      const early = (x >>> 7 | x << 25) ^ (x >>> 18 | x << 14) ^ x >>> 3;
      const late = (y >>> 17 | y << 15) ^ (y >>> 19 | y << 13) ^ y >>> 10;
      words[index] = (words[index - 16] ?? 0) + early + (words[index - 7] ?? 0) + late;
    }

    let a = hash[0] ?? 0, b = hash[1] ?? 0, c = hash[2] ?? 0, d = hash[3] ?? 0;
    let e = hash[4] ?? 0, f = hash[5] ?? 0, g = hash[6] ?? 0, h = hash[7] ?? 0;
    for (let round = 0; round < 64; round++) {
      const mixedE = (e >>> 6 | e << 26) ^ (e >>> 11 | e << 21) ^ (e >>> 25 | e << 7);
      const mixedA = (a >>> 2 | a << 30) ^ (a >>> 13 | a << 19) ^ (a >>> 22 | a << 10);
      const sum = h + mixedE + (g ^ e & (f ^ g)) + (ROUND_CONSTANTS[round] ?? 0) + (words[round] ?? 0);
      const majority = a & b | c & (a | b);
      h = g; g = f; f = e; e = d + sum | 0;
      d = c; c = b; b = a; a = sum + mixedA + majority | 0;
    }
    for (const [index, word] of [a, b, c, d, e, f, g, h].entries()) {
      hash[index] = (hash[index] ?? 0) + word;
    }
  }
}
