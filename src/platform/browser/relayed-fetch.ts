import {
  decodeHead,
  encodeHead,
  RELAY_HEAD,
  RELAY_PATH,
  RELAY_TOKEN,
  type RelayedAnswer,
  type RelayedRequest,
} from "@/platform/browser/relay-protocol";
import type { HttpFetch } from "@/platform/platform";
import { pooledFetch } from "./pooled-fetch";

/**
 * HTTP by way of the host that served this page.
 *
 * Model providers and WebDAV hosts do not answer other origins, and a page never sees where a
 * redirect leads; the host sees both and passes them on.
 */
export const relayedFetch: HttpFetch = async (url, request = {}) => {
  const { method = "GET", headers = {}, body, signal, redirect = "error" } = request;
  const asked: RelayedRequest = { url, method, headers };
  const relayed = await pooledFetch(RELAY_PATH, {
    method: "POST",
    headers: { [RELAY_TOKEN]: relayToken(), [RELAY_HEAD]: encodeHead(asked) },
    ...(body !== undefined && { body }),
    ...(signal && { signal }),
  });
  const head = relayed.headers.get(RELAY_HEAD);
  if (head === null) throw new TypeError(await relayed.text());
  const answer = decodeHead<RelayedAnswer>(head);
  if (redirect === "error" && REDIRECTS.has(answer.status)) {
    await relayed.body?.cancel();
    throw new TypeError(`Refused a redirect from ${new URL(url).host}.`);
  }
  return new Response(BODILESS.has(answer.status) ? null : relayed.body, {
    status: answer.status,
    statusText: answer.statusText,
    headers: answer.headers,
  });
};

/** The host writes it into the page that it serves, where no other site can read it. */
function relayToken(): string {
  return document.querySelector<HTMLMetaElement>('meta[name="relay-token"]')?.content ?? "";
}

const REDIRECTS: ReadonlySet<number> = new Set([301, 302, 303, 307, 308]);
const BODILESS: ReadonlySet<number> = new Set([204, 205, 304]);
