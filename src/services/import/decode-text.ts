import { utf8Decode, utf8Encode } from "@/domain/core/sha256";

/**
 * UTF-8 text without each "�" that the file itself holds, as downloaded novels do. One that is left stands
 * for bytes in another encoding.
 */
export function decodeText(bytes: Uint8Array): string {
  const text = utf8Decode(bytes);
  if (!text.includes("\uFFFD")) return text;
  const encoded = utf8Encode(text);
  const isUtf8 = encoded.length === bytes.length && encoded.every((byte, at) => byte === bytes[at]);
  return isUtf8 ? text.replaceAll("\uFFFD", "") : text;
}
