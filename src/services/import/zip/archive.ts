import { utf8Decode } from "@/domain/core/sha256";
import { crc32 } from "./crc32";
import { DEFLATED, DIRECTORY_ENTRY, END_RECORD, LOCAL_HEADER, STORED } from "./format";
import { inflateRaw } from "./inflate";

interface Directory {
  readonly start: number;
  readonly end: number;
  readonly entryCount: number;
}

/** An entry as the central directory lists it. The local header's sizes may be missing. */
interface Entry {
  readonly name: string;
  readonly flags: number;
  readonly method: number;
  readonly checksum: number;
  readonly compressedSize: number;
  readonly size: number;
  readonly headerOffset: number;
}

/** By its own account the entry is larger than its reader takes. */
export class LargeEntryError extends Error {}

const MAX_COMMENT_BYTES = 0xffff;
/** Some downloads add a line end. */
const MAX_STRAY_BYTES = 4;
const MAX_ENTRIES = 4096;
const ENCRYPTION_FLAGS = 0b100_0001;
const DATA_DESCRIPTOR_FLAG = 0b1000;

/**
 * The checked content of the one entry with exactly this name. ZIP64, several disks and encryption
 * are refused. Its errors are not for the author: the caller words its own.
 */
export function readZipEntry(bytes: Uint8Array, name: string, maxBytes: number): Uint8Array {
  const archive = new ArchiveBytes(bytes);
  const directory = findDirectory(archive);
  const [entry, duplicate] = listEntries(archive, directory).filter((one) => one.name === name);
  if (!entry) throw new Error("Missing document");
  if (duplicate) throw new Error("Duplicate document");
  return contentOf(entry, dataOf(archive, entry, directory), maxBytes);
}

export function zipEntryNames(bytes: Uint8Array): readonly string[] {
  const archive = new ArchiveBytes(bytes);
  return listEntries(archive, findDirectory(archive)).map(({ name }) => name);
}

/** As `readZipEntry`, for an archive that holds this entry and nothing else, described alike in both headers. */
export function readOnlyZipEntry(bytes: Uint8Array, name: string, maxBytes: number): Uint8Array {
  const archive = new ArchiveBytes(bytes);
  const directory = findDirectory(archive);
  const [entry, other] = listEntries(archive, directory);
  if (entry?.name !== name || other) throw new Error("Unexpected entry");
  if (
    entry.headerOffset !== 0 ||
    (entry.flags & DATA_DESCRIPTOR_FLAG) !== 0 ||
    archive.uint32(14) !== entry.checksum ||
    archive.uint32(18) !== entry.compressedSize ||
    archive.uint32(22) !== entry.size
  ) {
    throw new Error("Unsupported entry");
  }
  const data = dataOf(archive, entry, directory);
  const dataEnd = data.byteOffset - bytes.byteOffset + data.length;
  if (dataEnd !== directory.start) throw new Error("Unlisted entry");
  return contentOf(entry, data, maxBytes);
}

function contentOf(entry: Entry, data: Uint8Array, maxBytes: number): Uint8Array {
  if (entry.size > maxBytes) throw new LargeEntryError("Unsupported entry");
  const content = entry.method === STORED ? data : inflateRaw(data, maxBytes);
  if (content.length !== entry.size || crc32(content) !== entry.checksum) {
    throw new Error("Invalid checksum");
  }
  return content;
}

function findDirectory(archive: ArchiveBytes): Directory {
  const end = findEndRecord(archive);
  if (archive.uint16(end + 4) !== 0 || archive.uint16(end + 6) !== 0) {
    throw new Error("Invalid archive");
  }
  const entryCount = archive.uint16(end + 10);
  const start = archive.uint32(end + 16);
  if (
    entryCount > MAX_ENTRIES ||
    entryCount !== archive.uint16(end + 8) ||
    start + archive.uint32(end + 12) !== end
  ) {
    throw new Error("Invalid directory");
  }
  return { start, end, entryCount };
}

/** The record ends the file with a comment, which may itself contain the signature. */
function findEndRecord(archive: ArchiveBytes): number {
  const last = archive.bytes.length - END_RECORD.size;
  for (let at = last; at >= Math.max(0, last - MAX_COMMENT_BYTES - MAX_STRAY_BYTES); at--) {
    if (archive.uint32(at) !== END_RECORD.signature) continue;
    const strayBytes = last - at - archive.uint16(at + 20);
    if (strayBytes >= 0 && strayBytes <= MAX_STRAY_BYTES) return at;
  }
  throw new Error("Invalid archive");
}

function listEntries(archive: ArchiveBytes, directory: Directory): Entry[] {
  const entries: Entry[] = [];
  let at = directory.start;
  while (entries.length < directory.entryCount) {
    const nameStart = at + DIRECTORY_ENTRY.size;
    if (nameStart > directory.end || archive.uint32(at) !== DIRECTORY_ENTRY.signature) {
      throw new Error("Invalid entry");
    }
    const nameEnd = nameStart + archive.uint16(at + 28);
    const end = nameEnd + archive.uint16(at + 30) + archive.uint16(at + 32);
    if (end > directory.end) throw new Error("Invalid entry bounds");
    entries.push({
      name: archive.text(nameStart, nameEnd),
      flags: archive.uint16(at + 8),
      method: archive.uint16(at + 10),
      checksum: archive.uint32(at + 16),
      compressedSize: archive.uint32(at + 20),
      size: archive.uint32(at + 24),
      headerOffset: archive.uint32(at + 42),
    });
    at = end;
  }
  if (at !== directory.end) throw new Error("Missing document");
  return entries;
}

function dataOf(archive: ArchiveBytes, entry: Entry, directory: Directory): Uint8Array {
  const header = entry.headerOffset;
  const nameStart = header + LOCAL_HEADER.size;
  if (
    (entry.flags & ENCRYPTION_FLAGS) !== 0 ||
    (entry.method !== STORED && entry.method !== DEFLATED) ||
    nameStart > directory.start ||
    archive.uint32(header) !== LOCAL_HEADER.signature ||
    archive.uint16(header + 6) !== entry.flags ||
    archive.uint16(header + 8) !== entry.method
  ) {
    throw new Error("Unsupported entry");
  }
  const nameEnd = nameStart + archive.uint16(header + 26);
  const start = nameEnd + archive.uint16(header + 28);
  const end = start + entry.compressedSize;
  if (end > directory.start || archive.text(nameStart, nameEnd) !== entry.name) {
    throw new Error("Invalid body");
  }
  return archive.bytes.subarray(start, end);
}

class ArchiveBytes {
  private readonly view: DataView;

  constructor(readonly bytes: Uint8Array) {
    this.view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  }

  uint16(at: number): number {
    return this.view.getUint16(at, true);
  }

  uint32(at: number): number {
    return this.view.getUint32(at, true);
  }

  text(start: number, end: number): string {
    return utf8Decode(this.bytes.subarray(start, end));
  }
}
