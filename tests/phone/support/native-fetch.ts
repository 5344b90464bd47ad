import { request as requestHttp } from "node:http";
import { request as requestHttps } from "node:https";
import { Readable } from "node:stream";

interface FetchInit {
  readonly method: string;
  readonly headers: Record<string, string>;
  readonly body: string | Uint8Array | null;
  readonly signal: AbortSignal | null;
}

/** Stands in for `expo/fetch`, so that the app reaches real servers on loopback. */
export function fetch(url: string, { method, headers, body, signal }: FetchInit) {
  return new Promise((resolve, reject) => {
    const request = url.startsWith("https:") ? requestHttps : requestHttp;
    // Each start of the app loads the modules anew, which forgets the stand-ins' certificates.
    const rejectUnauthorized = !url.startsWith("https://127.0.0.1:");
    const outgoing = request(url, { method, headers, rejectUnauthorized }, (answer) =>
      resolve({
        status: answer.statusCode,
        statusText: answer.statusMessage,
        headers: new Headers(
          Object.entries(answer.headers).map(([name, value]) => [name, String(value)]),
        ),
        body: Readable.toWeb(answer),
      }),
    );
    signal?.addEventListener("abort", () => outgoing.destroy());
    outgoing.on("error", reject).end(body);
  });
}
