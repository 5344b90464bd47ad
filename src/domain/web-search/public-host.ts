// Judges a URL by its text alone; no name is resolved.
import { parseIpv4, parseIpv6 } from "./ip-addresses";
import { isHttp, parseUrl } from "./urls";

export type WebFetchUrlCheck =
  { readonly ok: true; readonly url: string } | { readonly ok: false; readonly reason: string };

const NON_PUBLIC_IPV4_RANGES = [
  ["0.0.0.0", 8],
  ["10.0.0.0", 8],
  ["100.64.0.0", 10],
  ["127.0.0.0", 8],
  ["169.254.0.0", 16],
  ["172.16.0.0", 12],
  ["192.0.0.0", 24],
  ["192.0.2.0", 24],
  ["192.168.0.0", 16],
  ["198.18.0.0", 15],
  ["198.51.100.0", 24],
  ["203.0.113.0", 24],
  ["224.0.0.0", 4],
  ["240.0.0.0", 4],
] as const;

const LOCAL_NAME =
  /\.(?:localhost|local|localdomain|internal|lan|intranet|corp|home|home\.arpa|private)$/;
const ENDS_IN_NUMBER = /(?:^|\.)(?:\d+|0x[\da-f]*)$/;

// The phone's URL parser leaves a host's Unicode as it is, where the provider's drops invisible
// characters and folds look-alikes. The host is judged as the provider will read it.
const INVISIBLE =
  // biome-ignore lint/suspicious/noMisleadingCharacterClass: each is meant on its own
  /[\u00ad\u034f\u061c\u115f\u1160\u17b4\u17b5\u180b-\u180f\u200b-\u200f\u202a-\u202e\u2060-\u206f\u3164\ufe00-\ufe0f\ufeff\uffa0\u{1bca0}-\u{1bca3}\u{1d173}-\u{1d17a}\u{e0000}-\u{e0fff}]/gu;
const NOT_IN_A_HOST = /[\s#%/:<>?@[\\\]^|]/;

export function checkWebFetchUrl(text: string, maxLength: number): WebFetchUrlCheck {
  const refuse = (reason: string) => ({ ok: false, reason }) as const;
  const trimmed = text.trim();
  if (trimmed === "") return refuse("网页地址不能为空。");
  if (trimmed.length > maxLength) return refuse(`网页地址超过 ${maxLength} 个字符。`);
  const url = parseUrl(trimmed);
  if (!url) return refuse("不是有效的网页地址，需要完整的 http 或 https 地址。");
  if (!isHttp(url)) return refuse("只能读取 http 或 https 网页地址。");
  if (url.username || url.password) return refuse("网页地址不能带用户名或密码。");
  if (isNonPublicHost(url.hostname)) return refuse("不能读取内网或本机地址，只能读取公开网页。");
  const address = url.href.replace(/#.*/s, "");
  // Both spellings of an escape mean the same, and so must tell a page's owner the same.
  return { ok: true, url: address.replace(/%[\da-f]{2}/gi, (code) => code.toUpperCase()) };
}

/** A malformed address counts as non-public. */
export function isNonPublicHost(hostname: string): boolean {
  const host = hostname
    .trim()
    .toLowerCase()
    .replace(/^\[|\]$/g, "");
  if (host.includes(":")) return isNonPublicIpv6(parseIpv6(host));
  const name = host
    .replace(INVISIBLE, "")
    .normalize("NFKC")
    .toLowerCase()
    .replaceAll("。", ".")
    .replace(/\.+$/, "");
  if (ENDS_IN_NUMBER.test(name)) return isNonPublicIpv4(parseIpv4(name));
  return !name.includes(".") || LOCAL_NAME.test(name) || NOT_IN_A_HOST.test(name);
}

function isNonPublicIpv4(address: number | undefined): boolean {
  if (address === undefined) return true;
  return NON_PUBLIC_IPV4_RANGES.some(([start, prefixLength]) => {
    const hostBits = 32 - prefixLength;
    return address >>> hostBits === (parseIpv4(start) ?? 0) >>> hostBits;
  });
}

function isNonPublicIpv6(groups: readonly number[] | undefined): boolean {
  if (!groups) return true;
  const [first = 0, second, , , , sixth, high = 0, low = 0] = groups;
  const areZero = (from: number, to: number) => groups.slice(from, to).every((group) => !group);
  // An IPv4 address, mapped or in the older compatible form. "::" and "::1" fall into 0.0.0.0/8.
  if (areZero(0, 5) && (sixth === 0xffff || sixth === 0)) {
    return isNonPublicIpv4(high * 0x10000 + low);
  }
  return (
    (first & 0xfe00) === 0xfc00 || // unique local
    (first & 0xffc0) === 0xfe80 || // link-local
    (first & 0xff00) === 0xff00 || // multicast
    (first === 0x2001 && second === 0xdb8) || // documentation
    (first === 0x64 && second === 0xff9b && areZero(2, 6)) // translated to IPv4
  );
}
