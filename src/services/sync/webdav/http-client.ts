/*
 * Sends spaced WebDAV requests and hands back each reply with its body already read as text.
 * `send` checks that the address lies in the allowed folder, waits for a free slot and runs an
 * attempt, which follows redirects itself and reads the body under a single time limit. Overload
 * replies lead to further attempts, other statuses go back to the caller, and a failed attempt is
 * thrown as an error. Calls share only the time of the next free slot, so the spacing holds per
 * client.
 */
import type { Clock, HttpFetch, HttpResponse } from "@/platform/platform";
import { discardBody, readLimitedResponse } from "@/services/models/limited-response";
import { mergeAbortSignals, type Sleep } from "@/services/web-search/cancellation";
import { DAV_TIMED_OUT, davNetworkError, davReplyError, WebDavError } from "./errors";

export type DavMethod = "GET" | "PUT" | "MKCOL" | "PROPFIND" | "DELETE";

export interface DavReply {
  readonly status: number;
  readonly headers: Headers;
  readonly content: string;
}

export interface DavTiming {
  readonly clock: Pick<Clock, "elapsed">;
  readonly sleep: Sleep;
}

const REQUEST_SPACING_MS = 150;
const ATTEMPT_TIMEOUT_MS = 30_000;
/**
 * Counted after the first attempt, so one `send` makes at most 4.
 */
const MAX_RETRIES = 3;
const MAX_RETRY_DELAY_MS = 30_000;
const MAX_BODY_BYTES = 32 * 1024 * 1024;
const MAX_REDIRECTS = 5;
const RETRIED: ReadonlySet<number> = new Set([429, 502, 503, 504]);
const REDIRECTS: ReadonlySet<number> = new Set([301, 302, 303, 307, 308]);
/** The status of a redirect whose target a browser hides. */
const OPAQUE_REDIRECT = 0;

const CANCELLED = "同步已取消。";

/** Makes the requests of one transport. The password goes to no address but the one asked for. */
export class WebDavHttpClient {
  private nextRequestAt = 0;

  constructor(
    private readonly endpoint: URL,
    private readonly base: URL,
    private readonly authorization: string,
    private readonly request: HttpFetch,
    private readonly timing: DavTiming,
  ) {}

  /** Retries an overloaded server. What any other status means is up to the caller. */
  async send(url: URL, method: DavMethod, body?: string, signal?: AbortSignal): Promise<DavReply> {
    // MKCOL also makes the parents of the sync folder, which lie above `base`.
    const scope = method === "MKCOL" ? this.endpoint : this.base;
    // The scope's path has to end in "/": "/dav/sync/" keeps out "/dav/sync2/a", which "/dav/sync"
    // would let in.
    if (url.origin !== scope.origin || !url.pathname.startsWith(scope.pathname)) {
      throw new WebDavError("请求超出同步目录。");
    }
    for (let retries = 0; ; retries++) {
      await this.wait(this.reserveSlot(), signal);
      const reply = await this.attempt(url, method, body, signal);
      if (!RETRIED.has(reply.status) || retries === MAX_RETRIES) return reply;
      const delay = retryDelay(reply, retries);
      // "Retry-After: 30" is still waited for, while 31 fails at once.
      if (delay > MAX_RETRY_DELAY_MS) throw davReplyError(reply);
      await this.wait(delay, signal);
    }
  }

  /** Returns the time to wait. Reserving first also spaces requests that are made together. */
  private reserveSlot(): number {
    const now = this.timing.clock.elapsed();
    // On an idle client, three calls made at 1000 get the slots 1000, 1150 and 1300, so they wait
    // 0, 150 and 300 ms.
    const slot = Math.max(now, this.nextRequestAt);
    this.nextRequestAt = slot + REQUEST_SPACING_MS;
    return slot - now;
  }

  private async wait(ms: number, signal: AbortSignal | undefined): Promise<void> {
    try {
      if (ms > 0) await this.timing.sleep(ms, signal);
    } catch (cause) {
      throw new WebDavError(CANCELLED, { cause });
    }
  }

  private async attempt(
    url: URL,
    method: DavMethod,
    body: string | undefined,
    signal: AbortSignal | undefined,
  ): Promise<DavReply> {
    // The 30 seconds cover the redirects and the body of one attempt together, but not the waits
    // between attempts.
    const limit = mergeAbortSignals([signal], ATTEMPT_TIMEOUT_MS);
    try {
      const response = await this.follow(url, method, body, limit.signal);
      const content = await readLimitedResponse(response, MAX_BODY_BYTES, limit.signal);
      if (content === null) throw new WebDavError("同步文件超过安全读取限制。");
      return { status: response.status, headers: response.headers, content };
    } catch (cause) {
      // Checked before the timeout, because a cancelled caller is to read of the cancelling
      // whatever else went wrong.
      if (signal?.aborted) throw new WebDavError(CANCELLED, { cause });
      if (limit.timedOut()) throw new WebDavError(DAV_TIMED_OUT, { cause });
      throw davNetworkError(cause);
    } finally {
      limit.dispose();
    }
  }

  private async follow(
    first: URL,
    method: DavMethod,
    body: string | undefined,
    signal: AbortSignal,
  ): Promise<HttpResponse> {
    const requested = new Set<string>();
    let url = first;
    let isAuthorized = true;
    // Sizes 0 to 5 allow the first request and 5 redirects. An address that comes up again ends
    // the loop early, with the same error.
    while (requested.size <= MAX_REDIRECTS && !requested.has(url.href)) {
      if (signal.aborted) throw new WebDavError(CANCELLED);
      requested.add(url.href);
      const response = await this.request(url.href, {
        method,
        headers: {
          ...(isAuthorized && { Authorization: this.authorization }),
          ...headersOf(method),
        },
        ...(body !== undefined && { body }),
        redirect: "manual",
        signal,
      });
      if (response.status !== OPAQUE_REDIRECT && !REDIRECTS.has(response.status)) return response;
      discardBody(response.body);
      url = redirectTarget(response, url);
      const isSame = isSameResource(url, first);
      // Only a GET may be led elsewhere. Other methods carry a body or change something, so they
      // go on only to the same resource, and a 303 would turn them into a GET.
      if (method !== "GET" && (!isSame || response.status === 303)) throw unsafeRedirect();
      // Once dropped, the password stays dropped, even if a later redirect leads back to the first
      // address.
      isAuthorized &&= isSame;
    }
    throw new WebDavError("网盘重定向次数过多，请检查服务器地址。");
  }
}

function retryDelay({ headers }: DavReply, retries: number): number {
  // Only whole seconds count. A missing header or an HTTP date falls back to 1, 2 and 4 seconds
  // for retries 0, 1 and 2.
  const seconds = headers.get("retry-after") ?? "";
  return 1000 * (/^\d+$/.test(seconds) ? Number(seconds) : 2 ** retries);
}

function headersOf(method: DavMethod): Record<string, string> {
  return method === "PROPFIND"
    ? { Depth: "1", "Content-Type": "application/xml; charset=utf-8" }
    : { "Content-Type": "application/json; charset=utf-8" };
}

function redirectTarget({ status, headers }: HttpResponse, from: URL): URL {
  if (status === OPAQUE_REDIRECT) {
    throw new WebDavError("浏览器无法读取网盘重定向，请在手机 App 中连接。");
  }
  const location = headers.get("location");
  const target = location ? resolveUrl(location, from) : null;
  // A null target fails the first comparison, so a missing or unreadable Location is refused here
  // too.
  if (target?.protocol !== "https:" || target.username || target.password || target.hash) {
    throw unsafeRedirect();
  }
  return target;
}

/** Null for a text that is no address. */
export function resolveUrl(reference: string, base: URL): URL | null {
  try {
    return new URL(reference, base.href);
  } catch {
    return null; // the caller knows what the address was for, and so what to tell the author
  }
}

function isSameResource(a: URL, b: URL): boolean {
  // Servers often redirect a folder to the same path with a final "/", which must not count as
  // another resource.
  const pathOf = ({ pathname }: URL) => pathname.replace(/\/$/, "");
  return a.origin === b.origin && pathOf(a) === pathOf(b) && a.search === b.search;
}

function unsafeRedirect(): WebDavError {
  return new WebDavError("网盘重定向地址不安全，请填写服务商提供的 HTTPS WebDAV 直连地址。");
}
