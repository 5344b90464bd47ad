import { seenBefore } from "@/domain/core/lists/distinct";
import { parse } from "@/domain/core/schema";
import { toHex, utf8Encode } from "@/domain/core/sha256";
import { type SyncConfig, syncConfigSchema } from "@/domain/sync/config";
import { syncPathSchema } from "@/domain/sync/item";
import type { SyncTransport } from "@/domain/sync/ports";
import type { Clock, HttpFetch, Random } from "@/platform/platform";
import { DAV_WEB_PAGE, DAV_WRITE_REFUSED, davReplyError, WebDavError } from "./errors";
import { type DavReply, type DavTiming, resolveUrl, WebDavHttpClient } from "./http-client";
import { parseDavNames } from "./multistatus";

export interface WebDavEnvironment extends DavTiming {
  readonly clock: Clock;
  readonly random: Random;
}

const MAX_PAGES = 256;
/** 坚果云 lists no more than this, and doesn't always say that it left some out. */
const FULL_PAGE = 750;
const PROPFIND_BODY =
  '<?xml version="1.0"?><d:propfind xmlns:d="DAV:"><d:prop><d:resourcetype/></d:prop></d:propfind>';
const NEXT_LINK = /<([^<>]*)>;\s*rel=(?:"next"|next(?![^\s,;]))/i;
const TEST_CONTENT = JSON.stringify({ schemaVersion: 1, kind: "connection-test" });

/** The sync folder on a WebDAV server. Paths are relative to it; "" is the folder itself. */
export class WebDavSyncTransport implements SyncTransport {
  private readonly endpoint: URL;
  private readonly directory: string;
  private readonly base: URL;
  private readonly http: WebDavHttpClient;
  /** The folders that this transport has made or found. */
  private readonly folders = new Set<string>();

  constructor(
    config: SyncConfig,
    password: string,
    request: HttpFetch,
    private readonly environment: WebDavEnvironment,
  ) {
    const { endpoint, username, directory } = parse(syncConfigSchema, config);
    this.endpoint = asFolder(new URL(endpoint));
    this.directory = directory;
    this.base = asFolder(below(this.endpoint, directory));
    const authorization = `Basic ${base64Of(`${username}:${password}`)}`;
    this.http = new WebDavHttpClient(this.endpoint, this.base, authorization, request, environment);
  }

  url(path: string): URL {
    return path === "" ? this.base : below(this.base, parse(syncPathSchema, path));
  }

  async get(path: string, signal?: AbortSignal): Promise<string | null> {
    const reply = await this.http.send(this.url(path), "GET", undefined, signal);
    return isMissing(reply) ? null : contentOf(reply, 200);
  }

  async put(path: string, text: string, signal?: AbortSignal): Promise<void> {
    const reply = await this.http.send(this.url(path), "PUT", text, signal);
    if (reply.status === 405) throw new WebDavError(DAV_WRITE_REFUSED);
    accepted(reply, [200, 201, 204]);
    // The page tells what the server has done, or it asks for a login. Only a read shows which.
    if (isWebPage(reply) && (await this.get(path, signal)) !== text) {
      throw new WebDavError(DAV_WEB_PAGE);
    }
  }

  async remove(path: string, signal?: AbortSignal): Promise<void> {
    accepted(await this.http.send(this.url(path), "DELETE", undefined, signal), [200, 204, 404]);
  }

  async mkdir(path: string, signal?: AbortSignal): Promise<void> {
    const inside = path === "" ? [] : prefixesOf(parse(syncPathSchema, path));
    for (const parent of prefixesOf(this.directory).slice(0, -1)) {
      await this.createFolder(below(this.endpoint, parent), signal);
    }
    for (const folder of ["", ...inside]) {
      if (this.folders.has(folder)) continue;
      await this.createFolder(this.url(folder), signal);
      this.folders.add(folder);
    }
  }

  /** All names in a folder, sorted, or a failure: never a part of them. */
  async list(path: string, signal?: AbortSignal): Promise<readonly string[]> {
    const names = new Set<string>();
    const requested = new Set<string>();
    let page = asFolder(this.url(path));
    while (requested.size < MAX_PAGES) {
      if (seenBefore(requested, page.href)) throw new Error("网盘分页重复，未使用不完整目录。");
      const reply = await this.http.send(page, "PROPFIND", PROPFIND_BODY, signal);
      if (isMissing(reply)) return [];
      const content = contentOf(reply, 207);
      const next = nextPage(reply, page);
      // A full last page is refused anyway, so a huge one isn't parsed to its end.
      const found = parseDavNames(content, page, next ? Infinity : FULL_PAGE);
      for (const name of found) names.add(name);
      if (next === null) {
        if (found.length >= FULL_PAGE) throw new Error("网盘目录可能被截断，未使用不完整列表。");
        return [...names].sort();
      }
      page = next;
    }
    throw new Error("网盘目录分页过多。");
  }

  /** Checks that the sync folder can be made, listed, written, read and cleaned. */
  async test(signal?: AbortSignal): Promise<void> {
    await this.mkdir("", signal);
    await this.list("", signal);
    const { clock, random } = this.environment;
    const file = `connection-test-${clock.now()}-${toHex(random.bytes(6))}.json`;
    try {
      await this.put(file, TEST_CONTENT, signal);
      if ((await this.get(file, signal)) !== TEST_CONTENT) throw new Error("网盘读写验证失败。");
    } catch (failure) {
      await this.remove(file, signal).catch(() => {}); // the first failure is the one reported
      throw failure;
    }
    await this.remove(file, signal);
  }

  /** nginx refuses MKCOL without a final "/". 405 means that the folder exists. */
  private async createFolder(url: URL, signal: AbortSignal | undefined): Promise<void> {
    const reply = await this.http.send(asFolder(url), "MKCOL", undefined, signal);
    accepted(reply, [200, 201, 204, 405]);
  }
}

function asFolder({ origin, pathname }: URL): URL {
  return new URL(`${origin}${pathname.replace(/\/+$/, "")}/`);
}

function below(folder: URL, path: string): URL {
  return new URL(folder.href + path.split("/").map(encodeURIComponent).join("/"));
}

/** "a", "a/b" and "a/b/c" for "a/b/c". */
function prefixesOf(path: string): readonly string[] {
  return path.split("/").map((_, last, segments) => segments.slice(0, last + 1).join("/"));
}

/** Of the UTF-8 bytes: `btoa` alone fails on a Chinese user name. */
function base64Of(text: string): string {
  return btoa(Array.from(utf8Encode(text), (byte) => String.fromCharCode(byte)).join(""));
}

/** 坚果云 answers 409 when a parent folder is missing too. */
function isMissing({ status, content }: DavReply): boolean {
  return status === 404 || (status === 409 && content.includes("AncestorsNotFound"));
}

function accepted(reply: DavReply, statuses: readonly number[]): void {
  if (!statuses.includes(reply.status)) throw davReplyError(reply);
}

function contentOf(reply: DavReply, status: number): string {
  if (isWebPage(reply)) throw new WebDavError(DAV_WEB_PAGE);
  accepted(reply, [status]);
  return reply.content;
}

/** What sync stores is JSON. */
function isWebPage({ status, content }: DavReply): boolean {
  const start = status === 200 ? content.slice(0, 1000) : "";
  return /^\s*</.test(start) && /<(?:!doctype\s+)?html\b/i.test(start);
}

function nextPage({ headers }: DavReply, page: URL): URL | null {
  const link = NEXT_LINK.exec(headers.get("link") ?? "")?.[1];
  if (link === undefined) return null;
  const next = resolveUrl(link, page);
  const isSameFolder = next?.origin === page.origin && next.pathname === page.pathname;
  if (!isSameFolder || next.username || next.password) throw new Error("网盘分页地址无效。");
  return next;
}
