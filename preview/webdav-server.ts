import { mkdir, mkdtemp, rm } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { v2 as dav } from "webdav-server";
import { listenWithTls } from "./tls";

/** A real WebDAV server over TLS on loopback, with one account. */
export interface WebDavServer {
  readonly endpoint: string;
  readonly username: string;
  readonly password: string;
  /** The folder on disk that `endpoint` names. */
  readonly folder: string;
  readonly requests: readonly WebDavServerRequest[];
  /** Shows each request to the interceptor first; null ends that. */
  intercept(interceptor: Interceptor | null): void;
  close(): Promise<void>;
}

export interface WebDavServerRequest {
  readonly method: string;
  readonly path: string;
  readonly authorization: string | undefined;
}

/** Answers a request, drops it, or calls `serve` (at once or later) to let the server answer. */
export type Interceptor = (
  request: IncomingMessage,
  response: ServerResponse,
  serve: () => void,
) => void;

export interface WebDavServerOptions {
  readonly port?: number;
  /** Where the data stays; without it they lie in a temporary folder until `close`. */
  readonly dataFolder?: string;
}

const ACCOUNT = { username: "author", password: "secret" };

export async function startWebDavServer(options: WebDavServerOptions = {}): Promise<WebDavServer> {
  const root = options.dataFolder ?? (await mkdtemp(join(tmpdir(), "webdav-")));
  const folder = join(root, "dav");
  await mkdir(folder, { recursive: true });
  const users = new dav.SimpleUserManager();
  users.addUser(ACCOUNT.username, ACCOUNT.password, true);
  const webDav = new dav.WebDAVServer({
    requireAuthentification: true,
    httpAuthentication: new dav.HTTPBasicAuthentication(users, "dav"),
    rootFileSystem: new dav.PhysicalFileSystem(root),
    respondWithPaths: true, // else it lists http:// addresses, even over TLS
  });

  const requests: WebDavServerRequest[] = [];
  let interceptor: Interceptor | null = null;
  const server = await listenWithTls((request, response) => {
    const { method = "", url: path = "", headers } = request;
    requests.push({ method, path, authorization: headers.authorization });
    const serve = () => webDav.executeRequest(request, response);
    if (interceptor) interceptor(request, response, serve);
    else serve();
  }, options.port);

  return {
    endpoint: `${server.origin}/dav/`,
    ...ACCOUNT,
    folder,
    requests,
    intercept(next) {
      interceptor = next;
    },
    async close() {
      await server.close();
      if (options.dataFolder === undefined) await rm(root, { recursive: true, maxRetries: 3 });
    },
  };
}
