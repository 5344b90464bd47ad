import type { BinaryFiles, DeviceFiles } from "@/platform/platform";

/** Binary files kept as Base64 texts, for the devices that store only texts. */
export function base64Files(files: Pick<DeviceFiles, "readText" | "writeText">): BinaryFiles {
  return {
    readBytes: async (file) => fromBase64(await files.readText(file)),
    readBase64: (file) => files.readText(file),
    writeBytes: (file, bytes) => files.writeText(file, toBase64(bytes)),
    // Unlike an object URL, a data URL need not be released.
    imageUri: async (file, mediaType) => `data:${mediaType};base64,${await files.readText(file)}`,
  };
}

/** Each byte of a slice is an argument of one call, and their number is limited. */
const SLICE_BYTES = 8192;

function toBase64(bytes: Uint8Array): string {
  const slices: string[] = [];
  for (let at = 0; at < bytes.length; at += SLICE_BYTES) {
    slices.push(String.fromCharCode(...bytes.subarray(at, at + SLICE_BYTES)));
  }
  return btoa(slices.join(""));
}

function fromBase64(base64: string): Uint8Array<ArrayBuffer> {
  const units = atob(base64);
  const bytes = new Uint8Array(units.length);
  for (let at = 0; at < bytes.length; at++) bytes[at] = units.charCodeAt(at);
  return bytes;
}
