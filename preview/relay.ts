import {
  type ClientRequest,
  type IncomingMessage,
  request as requestHttp,
  type ServerResponse,
} from "node:http";
import { request as requestHttps } from "node:https";
import {
  decodeHead,
  encodeHead,
  RELAY_HEAD,
  type RelayedAnswer,
  type RelayedRequest,
} from "@/platform/browser/relay-protocol";
import { tlsOptionsFor } from "./tls";

/** Sends some requests to a local stand-in in place of their service. */
export type Reroute = (url: string) => string;

/** Makes the request that the page asks for and streams the answer back as it comes. */
export function relay(fromPage: IncomingMessage, toPage: ServerResponse, reroute?: Reroute): void {
  const upstream = requestFor(fromPage, reroute);
  if (upstream === null) {
    refuse(toPage, 400, "Only well-formed http and https requests are relayed.");
    return;
  }
  upstream.on("response", (answer) => {
    toPage.writeHead(200, headersFor(answer)).flushHeaders();
    answer.pipe(toPage);
    answer.on("error", () => toPage.destroy()); // a truncated body must not look complete
  });
  let reason = "closed";
  upstream.on("error", (error: NodeJS.ErrnoException) => {
    reason = error.code ?? error.message;
  });
  upstream.on("close", () => {
    if (!toPage.headersSent) refuse(toPage, 502, `No answer from ${upstream.host} (${reason}).`);
  });
  toPage.on("close", () => upstream.destroy()); // the page has finished or aborted
  try {
    upstream.flushHeaders(); // some invalid headers throw only here
    fromPage.pipe(upstream);
  } catch (error) {
    upstream.destroy(error instanceof Error ? error : undefined);
  }
}

export function refuse(response: ServerResponse, status: number, reason: string): void {
  response.writeHead(status, { "content-type": "text/plain; charset=utf-8" }).end(reason);
}

function requestFor(fromPage: IncomingMessage, reroute?: Reroute): ClientRequest | null {
  try {
    const head = String(fromPage.headers[RELAY_HEAD]);
    const { url: asked, method, headers } = decodeHead<RelayedRequest>(head);
    const url = reroute?.(asked) ?? asked;
    const request = new URL(url).protocol === "https:" ? requestHttps : requestHttp;
    return request(url, {
      method,
      headers: { ...headers, ...bodyLength(fromPage, method) },
      ...tlsOptionsFor(url),
    });
  } catch {
    return null; // the address, its protocol, the method or a header is invalid
  }
}

function bodyLength(fromPage: IncomingMessage, method: string): { "content-length"?: string } {
  const length = fromPage.headers["content-length"];
  return length === undefined || method === "GET" || method === "HEAD"
    ? {}
    : { "content-length": length };
}

function headersFor(answer: IncomingMessage): Record<string, string> {
  const { statusCode, statusMessage, rawHeaders } = answer;
  const headers: RelayedAnswer["headers"] = [];
  for (let at = 0; at < rawHeaders.length; at += 2) {
    headers.push([rawHeaders[at] ?? "", rawHeaders[at + 1] ?? ""]);
  }
  const encoding = answer.headers["content-encoding"];
  return {
    [RELAY_HEAD]: encodeHead({ status: statusCode ?? 0, statusText: statusMessage ?? "", headers }),
    "content-type": "application/octet-stream",
    "cache-control": "no-store",
    ...(encoding !== undefined && { "content-encoding": encoding }), // the browser unpacks it
  };
}
