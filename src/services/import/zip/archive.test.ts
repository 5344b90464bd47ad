import { expect, test } from "vitest";
import { zipOf } from "../../../../tests/support/documents/builders";
import { readZipEntry } from "./archive";

const entry = { name: "目录/a.txt", content: "话说天下大势" };
const others = (count: number) =>
  Array.from({ length: count }, (_, at) => ({ name: `${at}`, content: "", stored: true }));
const read = (archive: Uint8Array) => Buffer.from(readZipEntry(archive, entry.name, 18)).toString();

/** A negative offset counts from the end. */
function withByte(offset: number, value: number): Uint8Array {
  const archive = zipOf([{ ...entry, stored: true }]);
  archive[offset < 0 ? archive.length + offset : offset] = value;
  return archive;
}

test.each([
  ["stored", zipOf([{ ...entry, stored: true }])],
  ["with a data descriptor's flag", zipOf([{ ...entry, flags: 8 }])],
  ["as the last of 4,096", zipOf([...others(4095), entry])],
  ["before the longest comment", zipOf([entry], "PK\x05\x06".padEnd(65_535, "x"))],
  [
    "before a comment and a stray line end",
    Buffer.concat([zipOf([entry], "x"), Buffer.from("\r\n")]),
  ],
  ["from a part of a larger buffer", Uint8Array.of(0, ...zipOf([entry])).subarray(1)],
])("reads an entry %s", (_, archive) => {
  expect(read(archive)).toBe(entry.content);
});

test.each([
  ["no bytes", new Uint8Array(), "Invalid archive"],
  [
    "more than a stray line end",
    Buffer.concat([zipOf([entry]), Buffer.alloc(5)]),
    "Invalid archive",
  ],
  ["a second disk", withByte(-18, 1), "Invalid archive"],
  ["4,097 entries", zipOf([...others(4096), entry]), "Invalid directory"],
  ["ZIP64's mark for an offset", withByte(-3, 0xff), "Invalid directory"],
  ["a name in other letter case", zipOf([{ ...entry, name: "目录/A.txt" }]), "Missing document"],
  ["the name twice", zipOf([entry, entry]), "Duplicate document"],
  ["encryption", zipOf([{ ...entry, flags: 1 }]), "Unsupported entry"],
  ["an entry over the limit", zipOf([{ ...entry, content: "x".repeat(19) }]), "Unsupported entry"],
  ["a local header with another method", withByte(8, 8), "Unsupported entry"],
  ["a local header with another name", withByte(30, 65), "Invalid body"],
  ["changed content", withByte(45, 65), "Invalid checksum"],
  ["a wrong size", zipOf([{ ...entry, size: 17 }]), "Invalid checksum"],
])("refuses %s", (_, archive, message) => {
  expect(() => read(archive)).toThrow(message);
});
