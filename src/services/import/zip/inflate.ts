import { BitReader, damagedDataError } from "./bit-reader";
import { buildHuffman, type HuffmanTable, matchBitByBit } from "./huffman";

interface BlockCodes {
  readonly literals: HuffmanTable;
  readonly distances: HuffmanTable;
}

const END_OF_BLOCK = 256;

// The tables of RFC 1951, 3.2.5 to 3.2.7.
const LENGTH_EXTRA_BITS = [
  0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3, 4, 4, 4, 4, 5, 5, 5, 5, 0,
];
const LENGTH_BASES = [
  3, 4, 5, 6, 7, 8, 9, 10, 11, 13, 15, 17, 19, 23, 27, 31, 35, 43, 51, 59, 67, 83, 99, 115, 131,
  163, 195, 227, 258,
];
const DISTANCE_EXTRA_BITS = [
  0, 0, 0, 0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5, 6, 6, 7, 7, 8, 8, 9, 9, 10, 10, 11, 11, 12, 12, 13, 13,
];
const DISTANCE_BASES = [
  1, 2, 3, 4, 5, 7, 9, 13, 17, 25, 33, 49, 65, 97, 129, 193, 257, 385, 513, 769, 1025, 1537, 2049,
  3073, 4097, 6145, 8193, 12289, 16385, 24577,
];
const CODE_LENGTH_ORDER = [16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15];
const FIXED_CODES: BlockCodes = {
  literals: buildHuffman(new Uint8Array(288).fill(8).fill(9, 144, 256).fill(7, 256, 280)),
  distances: buildHuffman(new Uint8Array(32).fill(5)),
};

/** Decodes raw DEFLATE data (RFC 1951). Input after the final block is ignored. */
export function inflateRaw(compressed: Uint8Array, maxBytes = 32 * 2 ** 20): Uint8Array {
  const reader = new BitReader(compressed);
  const output = new InflateOutput(maxBytes);
  for (let isFinal = false; !isFinal; ) {
    isFinal = reader.readBits(1) === 1;
    const type = reader.readBits(2);
    if (type === 0) copyStoredBlock(reader, output);
    else if (type === 1) decodeBlock(reader, output, FIXED_CODES);
    else if (type === 2) decodeBlock(reader, output, readDynamicCodes(reader));
    else throw damagedDataError();
  }
  return output.bytes.subarray(0, output.size);
}

class InflateOutput {
  /** Never longer than the limit, so whatever fits needs no check against it. */
  bytes: Uint8Array;
  size = 0;

  constructor(private readonly maxBytes: number) {
    this.bytes = new Uint8Array(Math.min(512, maxBytes));
  }

  growTo(size: number): Uint8Array {
    if (size > this.maxBytes) throw new Error("备份压缩包解压内容超过限制。");
    if (size <= this.bytes.length) return this.bytes;
    const grown = new Uint8Array(Math.min(Math.max(size, this.bytes.length * 2), this.maxBytes));
    grown.set(this.bytes);
    this.bytes = grown;
    return grown;
  }
}

function copyStoredBlock(reader: BitReader, output: InflateOutput): void {
  const [low = 0, high = 0, notLow = 0, notHigh = 0] = reader.readBytes(4);
  if ((low ^ notLow) !== 0xff || (high ^ notHigh) !== 0xff) throw damagedDataError();
  const stored = reader.readBytes(low | (high << 8));
  output.growTo(output.size + stored.length).set(stored, output.size);
  output.size += stored.length;
}

function readDynamicCodes(reader: BitReader): BlockCodes {
  const literalCount = reader.readBits(5) + 257;
  const distanceCount = reader.readBits(5) + 1;
  const codeLengths = new Uint8Array(CODE_LENGTH_ORDER.length);
  for (const symbol of CODE_LENGTH_ORDER.slice(0, reader.readBits(4) + 4)) {
    codeLengths[symbol] = reader.readBits(3);
  }
  const lengths = readLengths(reader, buildHuffman(codeLengths), literalCount + distanceCount);
  return {
    literals: buildHuffman(lengths.subarray(0, literalCount)),
    distances: buildHuffman(lengths.subarray(literalCount)),
  };
}

function readLengths(reader: BitReader, table: HuffmanTable, count: number): Uint8Array {
  const lengths = new Uint8Array(count);
  for (let at = 0; at < count; ) {
    const symbol = reader.readSymbol(table);
    if (symbol < 16) {
      lengths[at++] = symbol;
      continue;
    }
    const repeats =
      symbol === 18 ? 11 + reader.readBits(7) : 3 + reader.readBits(symbol === 16 ? 2 : 3);
    if (at + repeats > count) throw damagedDataError();
    if (symbol === 16) lengths.fill(lengths[at - 1] ?? 0, at, at + repeats);
    at += repeats;
  }
  return lengths;
}

/**
 * The hot loop. It keeps the state of the reader and the output in local variables, since the
 * phone's engine inlines no calls.
 */
function decodeBlock(reader: BitReader, output: InflateOutput, codes: BlockCodes): void {
  const input = reader.bytes;
  let { position, buffer, bitCount } = reader;
  let { bytes, size } = output;
  let capacity = bytes.length;
  const literals = codes.literals.lookup;
  const literalMask = literals.length - 1;
  const distances = codes.distances.lookup;
  const distanceMask = distances.length - 1;

  for (;;) {
    // Loaded byte by byte, 20 bits fit into a small integer: a code and a length's extra bits.
    for (; bitCount < 20; bitCount += 8) buffer |= (input[position++] ?? 0) << bitCount;
    let match = literals[buffer & literalMask] || matchBitByBit(codes.literals, buffer);
    if (match === 0) throw damagedDataError();
    buffer >>= match & 15;
    bitCount -= match & 15;
    const symbol = match >> 4;
    if (symbol < END_OF_BLOCK && size < capacity) {
      bytes[size++] = symbol;
      continue;
    }
    if (symbol === END_OF_BLOCK) break;
    if (symbol < END_OF_BLOCK) {
      reader.moveTo(position, buffer, bitCount); // fails on input that was cut off
      bytes = output.growTo(size + 1);
      capacity = bytes.length;
      bytes[size++] = symbol;
      continue;
    }

    let extraBits = LENGTH_EXTRA_BITS[symbol - 257];
    if (extraBits === undefined) throw damagedDataError();
    const length = (LENGTH_BASES[symbol - 257] ?? 0) + (buffer & ((1 << extraBits) - 1));
    buffer >>= extraBits;
    bitCount -= extraBits;

    for (; bitCount < 15; bitCount += 8) buffer |= (input[position++] ?? 0) << bitCount;
    match = distances[buffer & distanceMask] || matchBitByBit(codes.distances, buffer);
    extraBits = DISTANCE_EXTRA_BITS[match >> 4];
    if (match === 0 || extraBits === undefined) throw damagedDataError();
    buffer >>= match & 15;
    bitCount -= match & 15;
    for (; bitCount < extraBits; bitCount += 8) buffer |= (input[position++] ?? 0) << bitCount;
    let from = size - (DISTANCE_BASES[match >> 4] ?? 0) - (buffer & ((1 << extraBits) - 1));
    buffer >>= extraBits;
    bitCount -= extraBits;
    if (from < 0) throw damagedDataError();

    const end = size + length;
    if (end > capacity) {
      reader.moveTo(position, buffer, bitCount);
      bytes = output.growTo(end);
      capacity = bytes.length;
    }
    // A copy that overlaps its source repeats it, which `copyWithin` would not.
    if (length > 8 && from + length <= size) bytes.copyWithin(size, from, from + length);
    else while (size < end) bytes[size++] = bytes[from++] ?? 0;
    size = end;
  }
  reader.moveTo(position, buffer, bitCount);
  output.size = size;
}
