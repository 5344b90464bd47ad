// No pattern here reads past the next "<", so the work stays linear whatever a server sends.
import { safeParse } from "@/domain/core/schema";
import { syncPathSchema } from "@/domain/sync/item";
import { resolveUrl } from "./http-client";

/**
 * Servers choose their own namespace prefix, or none, so the patterns accept both.
 */
const MULTISTATUS_START = /<(?:[\w.-]+:)?multistatus[\s>]/i;
const MULTISTATUS_END = /<\/(?:[\w.-]+:)?multistatus\s*>/i;
const RESPONSE_START = /<(?:[\w.-]+:)?response[\s>]/i;
const RESPONSE_END = /<\/(?:[\w.-]+:)?response\s*>/gi;
const FAILED_STATUS = /<(?:[\w.-]+:)?status(?:\s[^<>]*)?>\s*HTTP\/[\d.]+ [45]\d\d/i;
const HREF = /<(?:[\w.-]+:)?href>([^<]*)<\/(?:[\w.-]+:)?href\s*>/i;
/**
 * Case is ignored so that "&AMP;" and "&#X41;" are caught and refused by `decodeXml` instead of
 * staying in a name.
 */
const REFERENCE = /&(amp|lt|gt|quot|apos|#\d+|#x[\da-f]+);/gi;

const NAMED_CHARACTERS: Readonly<Record<string, string>> = {
  amp: "&",
  lt: "<",
  gt: ">",
  quot: '"',
  apos: "'",
};

/** The names of a folder's members in one PROPFIND reply, up to `most` of them. */
export function parseDavNames(text: string, page: URL, most = Infinity): readonly string[] {
  if (/<!(?:DOCTYPE|ENTITY)/i.test(text) || !MULTISTATUS_START.test(text)) {
    throw new Error("服务器未返回有效的 WebDAV 目录。");
  }
  // A reply that was cut off must not pass for a short listing.
  if (!MULTISTATUS_END.test(text)) throw new Error("网盘目录不完整。");
  const folder = decodedPath(page);
  const names: string[] = [];
  for (const response of responsesOf(text)) {
    const path = memberPath(response, page);
    // With "Depth: 1" a server lists the folder itself among its members.
    if (path === folder) continue;
    if (!path.startsWith(`${folder}/`)) throw outsideOfFolder();
    // For "/dav/书" and "/dav/书/a" this leaves "a"; the 1 skips the slash.
    const name = path.slice(folder.length + 1);
    // An escaped slash has been decoded by now, so "a%2Fb" is refused like "a/b".
    if (name.includes("/") || !safeParse(syncPathSchema, name).success) {
      throw new Error("网盘目录路径无效。");
    }
    // `push` returns the new length, so the loop stops right at `most` and leaves the rest
    // unparsed.
    if (names.push(name) >= most) break;
  }
  return names;
}

function* responsesOf(text: string): Generator<string> {
  let position = 0;
  for (const end of text.matchAll(RESPONSE_END)) {
    const piece = text.slice(position, end.index);
    const start = piece.search(RESPONSE_START);
    if (start >= 0) yield piece.slice(start);
    position = end.index + end[0].length;
  }
  // An entry opened after the last closing tag was never finished.
  if (RESPONSE_START.test(text.slice(position))) throw new Error("网盘目录不完整。");
}

function memberPath(response: string, page: URL): string {
  if (FAILED_STATUS.test(response)) throw new Error("网盘目录部分读取失败。");
  const href = HREF.exec(response)?.[1]?.trim();
  if (!href) throw new Error("网盘目录缺少文件路径。");
  const url = resolveUrl(decodeXml(href), page);
  // Dot segments are already resolved here, and an unreadable address has no origin to match, so
  // it is refused as well.
  if (url?.origin !== page.origin || url.search || url.hash) throw outsideOfFolder();
  return decodedPath(url);
}

/** One pass, so that "&amp;lt;" stays "&lt;". */
function decodeXml(text: string): string {
  return text.replace(REFERENCE, (_, name: string) => {
    const named = NAMED_CHARACTERS[name];
    if (named !== undefined) return named;
    // "#x4e66" becomes "0x4e66", which is 20070. "AMP" and "#X41" end up as "MP" and "X41", which
    // are NaN and refused below.
    const point = name.startsWith("#x") ? Number(`0${name.slice(1)}`) : Number(name.slice(1));
    if (Number.isNaN(point) || point > 0x10ffff) throw new Error("网盘目录编码无效。");
    return String.fromCodePoint(point);
  });
}

function decodedPath({ pathname }: URL): string {
  // Decoding comes after URL parsing, so an escaped slash can't act as a separator while the
  // address is resolved.
  return decodeURIComponent(pathname).replace(/\/$/, "");
}

function outsideOfFolder(): Error {
  return new Error("网盘返回了目录以外的路径。");
}
