import type { IncomingMessage, ServerResponse } from "node:http";
import type { Duplex } from "node:stream";

/** Where the host gets the app from: a finished build, or the development server. */
export interface Site {
  /** The app's HTML must go through `withHead`, which adds the relay's token. */
  serve(
    request: IncomingMessage,
    response: ServerResponse,
    withHead: (html: string) => string,
  ): void;
  upgrade?(request: IncomingMessage, socket: Duplex, head: Buffer): void;
}
