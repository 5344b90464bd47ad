import { readdir, readFile } from "node:fs/promises";
import type { IncomingMessage } from "node:http";
import { extname, join, relative } from "node:path";
import { refuse } from "./relay";
import type { Site } from "./site";

const INDEX = "/index.html";

/** Serves a finished build from memory, so no request can name a file outside it. */
export async function builtSite(folder: string): Promise<Site> {
  const files = new Map<string, Buffer>();
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    const file = join(entry.parentPath, entry.name);
    files.set(`/${relative(folder, file).replaceAll("\\", "/")}`, await readFile(file));
  }
  return {
    serve(request, response, withHead) {
      const asked = pathOf(request);
      // Routes have no file of their own: the app finds them by the address.
      const path = files.has(asked) || extname(asked) !== "" ? asked : INDEX;
      const content = files.get(path);
      if (content === undefined) return refuse(response, 404, "There is no such file.");
      response.writeHead(200, headersOf(path));
      response.end(path === INDEX ? withHead(String(content)) : content);
    },
  };
}

function pathOf(request: IncomingMessage): string {
  const [path = "/"] = (request.url ?? "/").split("?", 1);
  try {
    return decodeURIComponent(path);
  } catch {
    return path; // a malformed escape matches no file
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
  ".wasm": "application/wasm",
};

function headersOf(path: string): Readonly<Record<string, string>> {
  return {
    "content-type": TYPES[extname(path)] ?? "application/octet-stream",
    // Built scripts carry a hash in their name.
    "cache-control": path.startsWith("/_expo/static/") ? "max-age=31536000, immutable" : "no-cache",
  };
}
