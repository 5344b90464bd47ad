import { utf8Encode } from "@/domain/core/sha256";
import { crc32 } from "@/services/import/zip/crc32";
import { DIRECTORY_ENTRY, END_RECORD, LOCAL_HEADER, STORED } from "@/services/import/zip/format";

interface ZipEntry {
  readonly name: string;
  readonly bytes: Uint8Array;
}

const ZIP_VERSION = 20;

/** Without compression and without times. */
export function createZip(entries: readonly ZipEntry[]): Uint8Array<ArrayBuffer> {
  const records: Uint8Array[] = [];
  const directory: Uint8Array[] = [];
  for (const { name: path, bytes } of entries) {
    const name = utf8Encode(path.replaceAll("\\", "/"));
    // From "version needed" to "extra field length": the same in both headers.
    const description = [
      uint16(ZIP_VERSION, 0, STORED, 0, 0),
      uint32(crc32(bytes), bytes.length, bytes.length),
      uint16(name.length, 0),
    ];
    const position = [uint16(0, 0, 0), uint32(0, totalLength(records))];
    directory.push(uint32(DIRECTORY_ENTRY.signature), uint16(ZIP_VERSION));
    directory.push(...description, ...position, name);
    records.push(uint32(LOCAL_HEADER.signature), ...description, name, bytes);
  }
  return concatenate([
    ...records,
    ...directory,
    uint32(END_RECORD.signature),
    uint16(0, 0, entries.length, entries.length),
    uint32(totalLength(directory), totalLength(records)),
    uint16(0),
  ]);
}

function uint16(...values: readonly number[]): Uint8Array {
  return Uint8Array.from(values.flatMap((value) => [value, value >>> 8]));
}

function uint32(...values: readonly number[]): Uint8Array {
  return uint16(...values.flatMap((value) => [value & 0xffff, value >>> 16]));
}

function totalLength(parts: readonly Uint8Array[]): number {
  return parts.reduce((sum, { length }) => sum + length, 0);
}

function concatenate(parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(totalLength(parts));
  let offset = 0;
  for (const part of parts) {
    bytes.set(part, offset);
    offset += part.length;
  }
  return bytes;
}
