// The app speaks to WebDAV hosts and the official service over HTTPS only, so their stand-ins do too.
import { once } from "node:events";
import type { RequestListener } from "node:http";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import { generate } from "selfsigned";

export interface TlsServer {
  /** "https://127.0.0.1:<port>" */
  readonly origin: string;
  close(): Promise<void>;
}

export interface Certificate {
  readonly cert: string;
  readonly key: string;
}

/** Each certificate is trusted for its own stand-in only, and by this process only. */
const trusted = new Map<string, string>();

/** An HTTPS server on loopback that the relay of this process trusts while it runs. */
export async function listenWithTls(listener: RequestListener, port = 0): Promise<TlsServer> {
  const certificate = await loopbackCertificate();
  const server = createServer(certificate, listener);
  await once(server.listen(port, "127.0.0.1"), "listening");
  const origin = `https://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const distrust = trustStandIn(origin, certificate);
  return {
    origin,
    close: () =>
      new Promise((resolve) => {
        distrust();
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}

/** A new self-signed certificate for 127.0.0.1. */
export async function loopbackCertificate(): Promise<Certificate> {
  const { cert, private: key } = await generate([{ name: "commonName", value: "localhost" }], {
    keyType: "ec",
    algorithm: "sha256",
    extensions: [{ name: "subjectAltName", altNames: [{ type: 7, ip: "127.0.0.1" }] }],
  });
  return { cert, key };
}

/** For a server in another process. Returns the function that ends the trust. */
export function trustStandIn(origin: string, { cert }: Certificate): () => void {
  trusted.set(origin, cert);
  return () => void trusted.delete(origin);
}

/** To be spread into the options of `https.request`; empty for every real service. */
export function tlsOptionsFor(url: string): { readonly ca?: string } {
  const ca = trusted.get(new URL(url).origin);
  return ca === undefined ? {} : { ca };
}
