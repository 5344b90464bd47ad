import { request as httpRequest } from "node:http";
import { connect } from "node:net";
import { text } from "node:stream/consumers";
import { refuse } from "./relay";
import type { Site } from "./site";

/** Proxies Expo's development server: its pages, its bundles and the sockets of hot reload. */
export function devServerSite(port: number): Site {
  return {
    serve(request, response, withHead) {
      const { method, url: path } = request;
      const isPage = request.headers.accept?.includes("text/html") === true;
      const headers = { ...request.headers, ...(isPage && { "accept-encoding": "identity" }) };
      const upstream = httpRequest({ host: "localhost", port, method, path, headers }, (answer) => {
        const status = answer.statusCode ?? 502;
        if (!isPage) {
          answer.pipe(response.writeHead(status, answer.headers));
          return;
        }
        text(answer).then(
          (html) => response.writeHead(status, PAGE_HEADERS).end(withHead(html)),
          () => response.destroy(),
        );
      });
      upstream.on("error", () => {
        if (response.headersSent) response.destroy();
        else refuse(response, 502, "The development server is not answering yet.");
      });
      request.pipe(upstream);
    },
    upgrade(request, socket, head) {
      const upstream = connect(port, "localhost");
      const headers = Object.entries(request.headers).map(([name, value]) => `${name}: ${value}`);
      upstream.write([`GET ${request.url} HTTP/1.1`, ...headers, "", ""].join("\r\n"));
      upstream.write(head);
      socket.pipe(upstream).pipe(socket);
      upstream.on("error", () => socket.destroy());
      socket.on("error", () => upstream.destroy());
    },
  };
}

const PAGE_HEADERS = { "content-type": "text/html; charset=utf-8", "cache-control": "no-store" };
