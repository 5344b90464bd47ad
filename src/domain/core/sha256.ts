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

/**
 * Runs whole blocks through the 64 rounds. An image of 5 MB passes here while the author waits, so
 * state and words are plain variables, and four rounds stand in a row: after four of them, each
 * variable of the state is back in its place.
 */
function addBlocks(hash: Int32Array, blocks: DataView, end: number): void {
  // biome-ignore format: rows of one form under each other
  for (let at = 0; at < end; at += BLOCK) {
    let w0 = blocks.getInt32(at), w1 = blocks.getInt32(at + 4);
    let w2 = blocks.getInt32(at + 8), w3 = blocks.getInt32(at + 12);
    let w4 = blocks.getInt32(at + 16), w5 = blocks.getInt32(at + 20);
    let w6 = blocks.getInt32(at + 24), w7 = blocks.getInt32(at + 28);
    let w8 = blocks.getInt32(at + 32), w9 = blocks.getInt32(at + 36);
    let w10 = blocks.getInt32(at + 40), w11 = blocks.getInt32(at + 44);
    let w12 = blocks.getInt32(at + 48), w13 = blocks.getInt32(at + 52);
    let w14 = blocks.getInt32(at + 56), w15 = blocks.getInt32(at + 60);
    let a = hash[0] ?? 0, b = hash[1] ?? 0, c = hash[2] ?? 0, d = hash[3] ?? 0;
    let e = hash[4] ?? 0, f = hash[5] ?? 0, g = hash[6] ?? 0, h = hash[7] ?? 0;

    for (let round = 0; round < 64; round += 4) {
      let sum = h + w0 + (ROUND_CONSTANTS[round] ?? 0) + (g ^ e & (f ^ g)) + ((e >>> 6 | e << 26) ^ (e >>> 11 | e << 21) ^ (e >>> 25 | e << 7)) | 0;
      h = d + sum | 0;
      d = sum + (a & b | c & (a | b)) + ((a >>> 2 | a << 30) ^ (a >>> 13 | a << 19) ^ (a >>> 22 | a << 10)) | 0;

      sum = g + w1 + (ROUND_CONSTANTS[round + 1] ?? 0) + (f ^ h & (e ^ f)) + ((h >>> 6 | h << 26) ^ (h >>> 11 | h << 21) ^ (h >>> 25 | h << 7)) | 0;
      g = c + sum | 0;
      c = sum + (d & a | b & (d | a)) + ((d >>> 2 | d << 30) ^ (d >>> 13 | d << 19) ^ (d >>> 22 | d << 10)) | 0;

      sum = f + w2 + (ROUND_CONSTANTS[round + 2] ?? 0) + (e ^ g & (h ^ e)) + ((g >>> 6 | g << 26) ^ (g >>> 11 | g << 21) ^ (g >>> 25 | g << 7)) | 0;
      f = b + sum | 0;
      b = sum + (c & d | a & (c | d)) + ((c >>> 2 | c << 30) ^ (c >>> 13 | c << 19) ^ (c >>> 22 | c << 10)) | 0;

      sum = e + w3 + (ROUND_CONSTANTS[round + 3] ?? 0) + (h ^ f & (g ^ h)) + ((f >>> 6 | f << 26) ^ (f >>> 11 | f << 21) ^ (f >>> 25 | f << 7)) | 0;
      e = a + sum | 0;
      a = sum + (b & c | d & (b | c)) + ((b >>> 2 | b << 30) ^ (b >>> 13 | b << 19) ^ (b >>> 22 | b << 10)) | 0;

      // The four words just used become those of sixteen rounds later; the last sixteen need none.
      if (round < 48) {
        w0 = w0 + w9 + ((w1 >>> 7 | w1 << 25) ^ (w1 >>> 18 | w1 << 14) ^ w1 >>> 3) + ((w14 >>> 17 | w14 << 15) ^ (w14 >>> 19 | w14 << 13) ^ w14 >>> 10) | 0;
        w1 = w1 + w10 + ((w2 >>> 7 | w2 << 25) ^ (w2 >>> 18 | w2 << 14) ^ w2 >>> 3) + ((w15 >>> 17 | w15 << 15) ^ (w15 >>> 19 | w15 << 13) ^ w15 >>> 10) | 0;
        w2 = w2 + w11 + ((w3 >>> 7 | w3 << 25) ^ (w3 >>> 18 | w3 << 14) ^ w3 >>> 3) + ((w0 >>> 17 | w0 << 15) ^ (w0 >>> 19 | w0 << 13) ^ w0 >>> 10) | 0;
        w3 = w3 + w12 + ((w4 >>> 7 | w4 << 25) ^ (w4 >>> 18 | w4 << 14) ^ w4 >>> 3) + ((w1 >>> 17 | w1 << 15) ^ (w1 >>> 19 | w1 << 13) ^ w1 >>> 10) | 0;
      }
      const later0 = w0, later1 = w1, later2 = w2, later3 = w3;
      w0 = w4; w1 = w5; w2 = w6; w3 = w7;
      w4 = w8; w5 = w9; w6 = w10; w7 = w11;
      w8 = w12; w9 = w13; w10 = w14; w11 = w15;
      w12 = later0; w13 = later1; w14 = later2; w15 = later3;
    }

    hash[0] = (hash[0] ?? 0) + a;
    hash[1] = (hash[1] ?? 0) + b;
    hash[2] = (hash[2] ?? 0) + c;
    hash[3] = (hash[3] ?? 0) + d;
    hash[4] = (hash[4] ?? 0) + e;
    hash[5] = (hash[5] ?? 0) + f;
    hash[6] = (hash[6] ?? 0) + g;
    hash[7] = (hash[7] ?? 0) + h;
  }
}
