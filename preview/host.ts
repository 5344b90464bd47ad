import { randomBytes } from "node:crypto";
import { readFile } from "node:fs/promises";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import {
  type AddressInfo,
  createServer as createSocketServer,
  type Server as SocketServer,
} from "node:net";
import { join } from "node:path";
import { SERVICE_SETTINGS_META } from "@/platform/browser/host-settings";
import { RELAY_PATH, RELAY_TOKEN } from "@/platform/browser/relay-protocol";
import type { OfficialServiceSettings } from "@/platform/platform";
import { builtSite } from "./built-site";
import { type Reroute, refuse, relay } from "./relay";
import { serviceSettings } from "./service-settings";
import type { Site } from "./site";

export interface PreviewHost {
  readonly address: string;
  close(): Promise<void>;
}

const PHONE = "/phone";

/** Serves the finished browser build in a folder. */
export async function startPreviewHost(
  folder: string,
  port: number,
  reroute?: Reroute,
  service?: OfficialServiceSettings,
): Promise<PreviewHost> {
  return startHost(await builtSite(folder), port, reroute, service);
}

/**
 * Serves a site on loopback only, and relays the page's HTTP requests.
 *
 * The relay reaches whatever this machine reaches, so only our own page may use it. The Host check
 * stops DNS rebinding, the Origin check stops other sites, and the token, new at each start, stops
 * whatever cannot read the page.
 */
export async function startHost(
  site: Site,
  port: number,
  reroute?: Reroute,
  service = serviceSettings(),
): Promise<PreviewHost> {
  const token = randomBytes(32).toString("hex");
  const withHead = (html: string) => html.replace("</head>", `${headOf(token, service)}</head>`);
  const phoneFrame = await readFile(join(import.meta.dirname, "phone.html"));
  // A relayed request carries all its headers inside one header.
  const server = createServer({ maxHeaderSize: 256 * 1024 }, (request, response) => {
    // Pages at other ports of this machine share our storage: in a frame, they could steer clicks.
    response.setHeader("content-security-policy", "frame-ancestors 'self'");
    if (request.headers.host !== new URL(address).host) {
      redirectToLocalhost(request, response, address);
    } else if (request.url === RELAY_PATH) {
      if (isFromPage(request, address, token)) relay(request, response, reroute);
      else refuse(response, 403, "Only the page of this start may use the relay: reload it.");
    } else if (request.url === PHONE) {
      response.writeHead(200, { "content-type": "text/html; charset=utf-8" }).end(phoneFrame);
    } else {
      site.serve(request, response, withHead);
    }
  });
  server.on("upgrade", (request, socket, head) => {
    if (site.upgrade && request.headers.origin === address) site.upgrade(request, socket, head);
    else socket.destroy();
  });
  await listen(server, port);
  const { port: taken } = server.address() as AddressInfo;
  const closeIpv6 = await listenOnIpv6(server, taken).catch((error) => {
    server.close();
    throw error;
  });
  const address = new URL(`http://localhost:${taken}`).origin; // as the browser writes it
  return {
    address,
    close: () =>
      new Promise((resolve) => {
        closeIpv6();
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
function redirectToLocalhost(
  request: IncomingMessage,
  response: ServerResponse,
  address: string,
): void {
  const { port } = new URL(address);
  if (request.method === "GET" && request.headers.host === `127.0.0.1:${port}`) {
    response.writeHead(307, { location: address + request.url }).end();
  } else {
    refuse(response, 403, `Quillmere answers at ${address} only.`);
  }
}

/**
 * Adds the token and the settings, and redirects to the page that shows the app in a phone frame, if the
 * window is wide as it loads. Widening it later must not reload the app, which would end a run.
 *
 * The listener keeps the page out of Firefox's back/forward cache, where it would go on holding the lock of
 * the works.
 */
function headOf(token: string, service: OfficialServiceSettings): string {
  return `<meta name="relay-token" content="${token}" />
    <meta name="${SERVICE_SETTINGS_META}" content="${encodeURIComponent(JSON.stringify(service))}" />
    <script>
      if (window === top && matchMedia("(min-width: 601px)").matches)
        location.replace("${PHONE}#" + location.pathname + location.search);
      addEventListener("unload", () => {});
    </script>
  `;
}

function listen(server: SocketServer, port: number, host = "127.0.0.1"): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once("error", reject);
    server.listen(port, host, () => resolve());
  });
}

/**
 * Browsers try "localhost" as [::1] first. Left free, another user of this machine could answer
 * there, and their page would own the works that the browser keeps for our address.
 */
async function listenOnIpv6(server: Server, port: number): Promise<() => void> {
  const sockets = createSocketServer((socket) => void server.emit("connection", socket));
  try {
    await listen(sockets, port, "::1");
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EADDRINUSE") throw error;
    return () => {}; // this machine has no IPv6
  }
  return () => void sockets.close();
}
