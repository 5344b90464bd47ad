/*
 * Adapts Node's callback-style HTTPS request to the app's fetch interface, with TLS options looked
 * up for the URL. The promise resolves when the headers arrive, and the body streams afterwards,
 * so a caller has to read or cancel it.
 */
import type { IncomingMessage } from "node:http";
import { request as requestHttps } from "node:https";
import { Readable } from "node:stream";
import type { HttpFetch, HttpResponse } from "@/platform/platform";
import { tlsOptionsFor } from "../../../preview/tls";

/** HTTPS from Node that trusts this process's stand-ins. It follows no redirect. */
export const trustingFetch: HttpFetch = (url, { method = "GET", headers, body, signal } = {}) =>
  new Promise((resolve, reject) => {
    const options = { method, headers, ...(signal && { signal }), ...tlsOptionsFor(url) };
    const request = requestHttps(url, options, (answer) => resolve(responseOf(answer)));
    // Rejects when the connection fails; an error status such as 404 still resolves.
    request.on("error", reject).end(body);
  });

function responseOf(answer: IncomingMessage): HttpResponse {
  const headers = new Headers();
  // Distinct headers keep repeated lines apart, so two Set-Cookie lines are appended as two
  // values.
  for (const [name, values = []] of Object.entries(answer.headersDistinct)) {
    for (const value of values) headers.append(name, value);
  }
  return {
    status: answer.statusCode ?? 0,
    statusText: answer.statusMessage ?? "",
    headers,
    body: Readable.toWeb(answer) as ReadableStream<Uint8Array>,
  };
}
