import { type HuffmanTable, MAX_CODE_LENGTH, matchBitByBit } from "./huffman";

export const damagedDataError = () => new Error("备份压缩包已损坏。");

/** Reads DEFLATE's input, lowest bit first. Whatever needs bits beyond its end fails. */
export class BitReader {
  /** The next byte to load. Looking ahead may take it past the end, where bytes read as 0. */
  position = 0;
  buffer = 0;
  bitCount = 0;

  constructor(readonly bytes: Uint8Array) {}

  /** At most 16 bits. */
  readBits(count: number): number {
    const value = this.peek(count) & ((1 << count) - 1);
    this.skip(count);
    return value;
  }

  readSymbol(table: HuffmanTable): number {
    const match = matchBitByBit(table, this.peek(MAX_CODE_LENGTH));
    if (match === 0) throw damagedDataError();
    this.skip(match & 15);
    return match >> 4;
  }

  /** Drops the rest of the current byte first. */
  readBytes(count: number): Uint8Array {
    const start = this.position - (this.bitCount >> 3);
    if (start + count > this.bytes.length) throw damagedDataError();
    this.position = start + count;
    this.buffer = 0;
    this.bitCount = 0;
    return this.bytes.subarray(start, this.position);
  }

  /** Goes on from where a loop with its own copy of the three fields has got to. */
  moveTo(position: number, buffer: number, bitCount: number): void {
    if (position - (bitCount >> 3) > this.bytes.length) throw damagedDataError();
    this.position = position;
    this.buffer = buffer;
    this.bitCount = bitCount;
  }

  private peek(count: number): number {
    for (; this.bitCount < count; this.bitCount += 8) {
      this.buffer |= (this.bytes[this.position++] ?? 0) << this.bitCount;
    }
    return this.buffer;
  }

  private skip(count: number): void {
    this.moveTo(this.position, this.buffer >> count, this.bitCount - count);
  }
}
