import type { HttpRequest, HttpResponse } from "@/platform/platform";
import type { WebDavAccount } from "../apps";

/** What the network does to one request. */
export type RequestFault =
  "never arrives" | "is refused" | "loses its answer" | "is cut" | "arrives after the app gave up";

/** A WebDAV server in memory. Like some real ones, it keeps what it got of a cut upload. */
export class MemoryWebDav implements WebDavAccount {
  readonly endpoint = "https://dav.example.com/";
  readonly username = "author";
  readonly password = "secret";
  readonly files = new Map<string, string>();
  private readonly folders = new Set([""]);
  private underway: (() => void)[] = [];

  answer(url: string, request: HttpRequest, fault?: RequestFault): HttpResponse {
    const { method = "GET" } = request;
    const body = typeof request.body === "string" ? request.body : "";
    const path = new URL(url).pathname.replace(/\/$/, "");
    switch (fault) {
      case undefined:
        return this.serve(method, path, body);
      case "is refused":
        return new Response("", { status: 503, headers: { "Retry-After": "60" } });
      case "is cut":
        if (method !== "PUT") return cutOff(this.serve(method, path, body));
        this.serve(method, path, body.slice(0, body.length / 2));
        break;
      case "loses its answer":
        this.serve(method, path, body);
        break;
      case "arrives after the app gave up":
        this.underway.push(() => this.serve(method, path, body));
        break;
      case "never arrives":
        break;
    }
    throw new TypeError("Network request failed");
  }

  deliverLateRequests(): void {
    for (const deliver of this.underway) deliver();
    this.underway = [];
  }

  private serve(method: string, path: string, body: string): Response {
    const { files, folders } = this;
    const empty = (status: number) => new Response("", { status });
    if (method === "GET") return files.has(path) ? new Response(files.get(path)) : empty(404);
    if (method === "PROPFIND") return folders.has(path) ? this.listing(path) : empty(404);
    if (method === "DELETE") return empty(files.delete(path) ? 200 : 404);
    if (!folders.has(parentOf(path))) return empty(409);
    if (method === "PUT") files.set(path, body);
    else if (folders.has(path)) return empty(405);
    else folders.add(path);
    return empty(201);
  }

  private listing(folder: string): Response {
    const members = [...this.folders, ...this.files.keys()]
      .filter((path) => path !== "" && parentOf(path) === folder)
      .map((path) => `<response><href>${path}</href></response>`);
    return new Response(`<multistatus>${members.join("")}</multistatus>`, { status: 207 });
  }
}

function parentOf(path: string): string {
  return path.slice(0, path.lastIndexOf("/"));
}

function cutOff({ status }: Response): Response {
  const start = (stream: ReadableStreamDefaultController) => {
    stream.enqueue(new TextEncoder().encode("{"));
    stream.error(new TypeError("terminated"));
  };
  return new Response(new ReadableStream({ start }), { status });
}
