import { randomBytes } from "node:crypto";
import { readdir, readFile } from "node:fs/promises";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { extname, join, relative } from "node:path";
import { RELAY_PATH, RELAY_TOKEN } from "@/platform/browser/relay-protocol";
import { refuse, relay } from "./relay";

export interface PreviewHost {
  readonly address: string;
  close(): Promise<void>;
}

/**
 * Serves the browser build on this machine alone and relays the page's requests.
 *
 * The relay reaches whatever this machine reaches, so it works for the page that this host served
 * and for no other: a site that calls itself this machine fails on the host, every other site on the
 * origin, and whatever cannot read the page on the token in it, which is new at each start.
 */
export async function startPreviewHost(site: string, port: number): Promise<PreviewHost> {
  const token = randomBytes(32).toString("hex");
  const pages = await pagesOf(site, token);
  // A relayed request brings its whole head in one header.
  const server = createServer({ maxHeaderSize: 256 * 1024 }, (request, response) => {
    if (request.headers.host !== new URL(address).host) {
      sendToOneName(request, response, address);
    } else if (request.url === RELAY_PATH) {
      if (isFromPage(request, address, token)) relay(request, response);
      else refuse(response, 403, "Only the page of this start may use the relay: reload it.");
    } else {
      servePage(pages, request, response);
    }
  });
  await listening(server, port);
  const { port: taken } = server.address() as AddressInfo;
  const address = new URL(`http://localhost:${taken}`).origin; // as the browser writes it
  return {
    address,
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}

function isFromPage(request: IncomingMessage, address: string, token: string): boolean {
  const { origin, [RELAY_TOKEN]: shown } = request.headers;
  return request.method === "POST" && origin === address && shown === token;
}

/** The browser keeps works by address: under a second name for this machine they would be missing. */
function sendToOneName(request: IncomingMessage, response: ServerResponse, address: string): void {
  const { port } = new URL(address);
  if (request.method === "GET" && request.headers.host === `127.0.0.1:${port}`) {
    response.writeHead(307, { location: address + request.url }).end();
  } else {
    refuse(response, 403, `Quillmere answers at ${address} only.`);
  }
}

interface Page {
  readonly content: Buffer | string;
  readonly headers: Readonly<Record<string, string>>;
}

const INDEX = "/index.html";
const PHONE = "/phone";

async function pagesOf(site: string, token: string): Promise<ReadonlyMap<string, Page>> {
  const pages = new Map<string, Page>();
  for (const entry of await readdir(site, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    const file = join(entry.parentPath, entry.name);
    const path = `/${relative(site, file).replaceAll("\\", "/")}`;
    pages.set(path, { content: await readFile(file), headers: headersOf(path) });
  }
  const index = String(pages.get(INDEX)?.content).replace("</head>", `${headOf(token)}</head>`);
  pages.set(INDEX, { content: index, headers: headersOf(INDEX) });
  const phone = await readFile(join(import.meta.dirname, "phone.html"));
  pages.set(PHONE, { content: phone, headers: headersOf("phone.html") });
  return pages;
}

/** On a wide window the app moves into a phone; inside it, and on a narrow one, it stays. */
function headOf(token: string): string {
  return `<meta name="relay-token" content="${token}" />
    <script>
      const wide = matchMedia("(min-width: 601px)");
      const enterPhone = () => {
        if (window === top && wide.matches)
          location.replace("${PHONE}#" + location.pathname + location.search);
      };
      wide.addEventListener("change", enterPhone);
      enterPhone();
    </script>
  `;
}

function servePage(
  pages: ReadonlyMap<string, Page>,
  request: IncomingMessage,
  response: ServerResponse,
): void {
  const path = pathOf(request);
  // The app's own screens have no file; it finds them by the address.
  const page = pages.get(path) ?? (extname(path) === "" ? pages.get(INDEX) : undefined);
  if (page === undefined) refuse(response, 404, "There is no such file.");
  else response.writeHead(200, page.headers).end(page.content);
}

function pathOf(request: IncomingMessage): string {
  const [path = "/"] = (request.url ?? "/").split("?", 1);
  try {
    return decodeURIComponent(path);
  } catch {
    return path; // no escape at all, so no file either
  }
}

const TYPES: Readonly<Record<string, string>> = {
  ".css": "text/css; charset=utf-8",
  ".html": "text/html; charset=utf-8",
  ".ico": "image/x-icon",
  ".js": "text/javascript; charset=utf-8",
  ".json": "application/json",
  ".mjs": "text/javascript; charset=utf-8",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".ttf": "font/ttf",
};

function headersOf(path: string): Readonly<Record<string, string>> {
  return {
    "content-type": TYPES[extname(path)] ?? "application/octet-stream",
    // Built scripts carry a hash in their name.
    "cache-control": path.startsWith("/_expo/static/") ? "max-age=31536000, immutable" : "no-cache",
  };
}

function listening(server: Server, port: number): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once("error", reject);
    server.listen(port, "127.0.0.1", resolve);
  });
}
