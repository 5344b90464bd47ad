/** The texts are stable: they appear in failure texts that the turn retries match. */
export type ModelEndpointClass = "invalid" | "loopback" | "cleartext" | "remote";

/** "loopback" is the device itself whatever the scheme; "cleartext" is plain HTTP to any other. */
export function classifyModelEndpoint(baseUrl: string): ModelEndpointClass {
  const endpoint = parseEndpoint(baseUrl);
  if (!endpoint) return "invalid";
  if (isLoopbackHostname(endpoint.host)) return "loopback";
  return endpoint.isPlainHttp ? "cleartext" : "remote";
}

/** Whether the address is plain HTTP to another machine of a local network. */
export function isLanModelEndpoint(baseUrl: string): boolean {
  const endpoint = parseEndpoint(baseUrl);
  if (!endpoint?.isPlainHttp || isLoopbackHostname(endpoint.host)) return false;
  const { host } = endpoint;
  return isMulticastDnsName(host) || isSingleLabel(host) || isLanIpv4(host) || isLanIpv6(host);
}

function parseEndpoint(baseUrl: string): { host: string; isPlainHttp: boolean } | undefined {
  try {
    const { hostname, protocol } = new URL(baseUrl.trim());
    const host = hostname.toLowerCase().replace(/^\[|\]$/g, "");
    return { host, isPlainHttp: protocol === "http:" };
  } catch {
    return undefined; // not an absolute URL
  }
}

function isLoopbackHostname(host: string): boolean {
  return (
    host === "localhost" ||
    host.endsWith(".localhost") ||
    ipv4Octets(host)?.[0] === 127 ||
    ipv6Groups(host)?.join(":") === "0:0:0:0:0:0:0:1"
  );
}

function isMulticastDnsName(host: string): boolean {
  return host.endsWith(".local") && host !== ".local" && !host.includes("..");
}

function isSingleLabel(host: string): boolean {
  return /^[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?$/.test(host) && !/^\d+$/.test(host);
}

function isLanIpv4(host: string): boolean {
  const [first, second = 0] = ipv4Octets(host) ?? [];
  return (
    first === 10 ||
    (first === 172 && second >= 16 && second <= 31) ||
    (first === 192 && second === 168) ||
    (first === 169 && second === 254)
  );
}

/** Unique local (fc00::/7) or link-local (fe80::/10). */
function isLanIpv6(host: string): boolean {
  const [first = 0] = ipv6Groups(host) ?? [];
  return (first & 0xfe00) === 0xfc00 || (first & 0xffc0) === 0xfe80;
}

function ipv4Octets(host: string): number[] | undefined {
  if (!/^\d{1,3}(?:\.\d{1,3}){3}$/.test(host)) return undefined;
  const octets = host.split(".").map(Number);
  return octets.every((octet) => octet <= 255) ? octets : undefined;
}

/** The eight groups of an address without a zone or an IPv4 tail. */
function ipv6Groups(host: string): number[] | undefined {
  const pieces = host.split("::");
  const [head, tail] = pieces.map(readHextets);
  if (!head || pieces.length > 2) return undefined;
  if (pieces.length === 1) return head.length === 8 ? head : undefined;
  if (!tail || head.length + tail.length > 7) return undefined;
  return [...head, ...new Array<number>(8 - head.length - tail.length).fill(0), ...tail];
}

function readHextets(piece: string): number[] | undefined {
  const groups = piece === "" ? [] : piece.split(":");
  if (!groups.every((group) => /^[0-9a-f]{1,4}$/.test(group))) return undefined;
  return groups.map((group) => Number.parseInt(group, 16));
}
