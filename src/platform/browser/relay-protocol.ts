/**
 * The relay's protocol between the page and its host. Bodies pass unchanged; everything else is
 * encoded in one header, since a browser lets a page set or read only some headers.
 */
export interface RelayedRequest {
  readonly url: string;
  readonly method: string;
  readonly headers: Readonly<Record<string, string>>;
}

export interface RelayedAnswer {
  readonly status: number;
  readonly statusText: string;
  /** Line by line, as the other side sent them. */
  readonly headers: [name: string, value: string][];
}

export const RELAY_PATH = "/relay";
export const RELAY_HEAD = "x-quillmere-relay";
export const RELAY_TOKEN = "x-quillmere-token";

/** Percent-encoded, since a header holds Latin letters only. */
export function encodeHead(head: RelayedRequest | RelayedAnswer): string {
  return encodeURIComponent(JSON.stringify(head));
}

export function decodeHead<Head extends RelayedRequest | RelayedAnswer>(text: string): Head {
  return JSON.parse(decodeURIComponent(text));
}
