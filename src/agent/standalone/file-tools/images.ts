export type ImageMimeType = "image/jpeg" | "image/png" | "image/gif" | "image/webp" | "image/bmp";

const JPEG_LS_MARKER = 0xf7;
const BMP_BIT_COUNTS = [1, 4, 8, 16, 24, 32];
/** A multiple of three, so that only the last slice is padded; short enough for an argument list. */
const BASE64_SLICE = 3 * 4096;

/** By the leading bytes, never the name. Models take neither JPEG-LS nor animated PNG. */
export function detectSupportedImageMimeType(bytes: Uint8Array): ImageMimeType | undefined {
  if (hasAt(bytes, 0, "\xFF\xD8\xFF"))
    return bytes[3] === JPEG_LS_MARKER ? undefined : "image/jpeg";
  if (hasAt(bytes, 0, "\x89PNG\r\n\x1A\n")) return isStillPng(bytes) ? "image/png" : undefined;
  if (hasAt(bytes, 0, "GIF")) return "image/gif";
  if (hasAt(bytes, 0, "RIFF") && hasAt(bytes, 8, "WEBP")) return "image/webp";
  return hasAt(bytes, 0, "BM") && hasBmpHeader(viewOf(bytes)) ? "image/bmp" : undefined;
}

function isStillPng(bytes: Uint8Array): boolean {
  const view = viewOf(bytes);
  if (!hasAt(bytes, 12, "IHDR") || view.getUint32(8) !== 13) return false;
  // A chunk is its length, its type, its data and a checksum.
  for (let start = 8; start + 8 <= bytes.length; start += 12 + view.getUint32(start)) {
    if (hasAt(bytes, start + 4, "acTL")) return false;
    if (hasAt(bytes, start + 4, "IDAT")) return true;
  }
  return true;
}

/** Any text may begin with "BM", so the header must hold together. */
function hasBmpHeader(view: DataView): boolean {
  if (view.byteLength < 26) return false;
  const fileSize = view.getUint32(2, true);
  const pixelOffset = view.getUint32(10, true);
  const headerSize = view.getUint32(14, true);
  if (pixelOffset < 14 + headerSize) return false;
  if (fileSize !== 0 && fileSize <= pixelOffset) return false;
  const isLongHeader = headerSize >= 40 && headerSize <= 124 && view.byteLength >= 30;
  if (headerSize !== 12 && !isLongHeader) return false;
  const planesAt = isLongHeader ? 26 : 22;
  const bitCount = view.getUint16(planesAt + 2, true);
  return view.getUint16(planesAt, true) === 1 && BMP_BIT_COUNTS.includes(bitCount);
}

function hasAt(bytes: Uint8Array, offset: number, signature: string): boolean {
  return String.fromCharCode(...bytes.subarray(offset, offset + signature.length)) === signature;
}

function viewOf({ buffer, byteOffset, byteLength }: Uint8Array): DataView {
  return new DataView(buffer, byteOffset, byteLength);
}

export function encodeBase64(bytes: Uint8Array): string {
  const slices: string[] = [];
  for (let start = 0; start < bytes.length; start += BASE64_SLICE) {
    // `apply` reads the bytes natively, where a spread would iterate over them.
    const slice = bytes.subarray(start, start + BASE64_SLICE);
    slices.push(btoa(Reflect.apply(String.fromCharCode, null, slice)));
  }
  return slices.join("");
}
