/*
 * Checks that the type of an image follows from its leading bytes, using samples written as
 * strings with one character for each byte.
 */
import { expect, test } from "vitest";
import { detectSupportedImageMimeType } from "./images";

/**
 * Twelve bytes with a length of zero, so the next chunk follows at once.
 */
const chunk = (type: string) => `\0\0\0\0${type}crc.`;
/**
 * The 17 zeros are 13 bytes of header data and a checksum of 4.
 */
const PNG = `\x89PNG\r\n\x1A\n\0\0\0\rIHDR${"\0".repeat(17)}`;

function bmp(headerSize: number, bitCount: number, fileSize = 0): string {
  const bytes = Buffer.alloc(30);
  bytes.write("BM");
  bytes.writeUInt32LE(fileSize, 2);
  bytes.writeUInt32LE(14 + headerSize, 10);
  bytes.writeUInt32LE(headerSize, 14);
  // The short header has its planes at 22, the longer ones at 26.
  bytes.set([1, 0, bitCount], headerSize === 12 ? 22 : 26);
  return bytes.toString("latin1");
}

test.each<[string, string | undefined]>([
  ["\xFF\xD8\xFF", "image/jpeg"],
  ["\xFF\xD8\xFF\xF7", undefined],
  [PNG + chunk("IDAT") + chunk("acTL"), "image/png"],
  [PNG + chunk("acTL") + chunk("IDAT"), undefined],
  [`${PNG}\xFF\xFF\xFF\xFFtEXt`, "image/png"],
  [PNG.slice(0, 10), undefined],
  ["RIFF....WEBP", "image/webp"],
  ["RIFF....WAVE", undefined],
  [bmp(12, 8), "image/bmp"],
  [bmp(124, 32, 200), "image/bmp"],
  [bmp(40, 2), undefined],
  [bmp(40, 24, 54), undefined],
  ["BMW is a word that a text may begin with", undefined],
])("the leading bytes decide (%#)", (bytes, type) => {
  expect(detectSupportedImageMimeType(Buffer.from(bytes, "latin1"))).toBe(type);
});
