/*
 * Drives the client with scripted answers on a fake clock, so that waits and timeouts take no real
 * time and start times can be compared exactly. Each request is recorded with its time and whether
 * it carried the password. The tables cover the folder limits, spacing, retries, cancelling,
 * redirects and the texts for network failures.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { sleepForAgentTurnRetry as sleep } from "@/agent/loop/retry/policy";
import type { HttpFetch, HttpRequest, HttpResponse } from "@/platform/platform";
import { davNetworkError } from "./errors";
import { type DavMethod, WebDavHttpClient } from "./http-client";

const FILE = "https://dav.example/dav/sync/a";
const UNSAFE = "网盘重定向地址不安全，请填写服务商提供的 HTTPS WebDAV 直连地址。";
const TOO_MANY = "网盘重定向次数过多，请检查服务器地址。";

type Answer = HttpResponse | ((request: HttpRequest) => Promise<HttpResponse>);

beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => {
  // A timer left over would mean that a finished request didn't clear its timeout or wait. The
  // count must be read before the real timers return.
  expect(vi.getTimerCount()).toBe(0);
  vi.useRealTimers();
});

/** Gives the answers in turn, and then 200. */
function clientWith(...answers: Answer[]) {
  const sent: { at: number; authorized: boolean }[] = [];
  const fetch: HttpFetch = async (_url, request = {}) => {
    sent.push({ at: Date.now(), authorized: request.headers?.Authorization === "Basic secret" });
    const answer = answers.shift() ?? reply(200);
    return typeof answer === "function" ? answer(request) : answer;
  };
  // The endpoint is the parent of the sync folder, which lets the tests tell the two limits apart.
  const [endpoint, base] = [new URL("/dav/", FILE), new URL("/dav/sync/", FILE)];
  const timing = { clock: { elapsed: Date.now }, sleep };
  const client = new WebDavHttpClient(endpoint, base, "Basic secret", fetch, timing);
  /** The status, or the failure's text. */
  async function send(method: DavMethod = "GET", url = FILE, signal?: AbortSignal) {
    // Both handlers are attached before the timers run, so a rejection during the run isn't
    // reported as unhandled.
    const outcome = client.send(new URL(url), method, undefined, signal).then(
      ({ status }) => status,
      (failure: Error) => failure.message,
    );
    await vi.runAllTimersAsync();
    return outcome;
  }
  return { send, sent };
}

function reply(status: number, headers = {}, body: BodyInit = "") {
  return new Response(body, { status, headers });
}

const moved = (location: string, status = 302) => reply(status, { location });

/**
 * Settles only when the request's signal aborts, so a test that uses it would hang if the client
 * passed no signal.
 */
const silence: Answer = ({ signal }) =>
  new Promise((_, reject) => signal?.addEventListener("abort", () => reject(new Error("aborted"))));

// “synced” begins with the same letters as “sync”, so comparing paths without the closing slash
// would let it through. MKCOL may go above the sync folder, but not outside the endpoint.
test.each([
  ["GET", "https://other.example/dav/sync/a", "请求超出同步目录。"],
  ["PUT", "https://dav.example/dav/synced/a", "请求超出同步目录。"],
  ["MKCOL", "https://dav.example/other/", "请求超出同步目录。"],
  ["MKCOL", "https://dav.example/dav/parent/", 200],
] as const)("keeps to the sync folder: %s %s", async (method, url, outcome) => {
  expect(await clientWith().send(method, url)).toBe(outcome);
});

test("spaces requests that are made together", async () => {
  const { send, sent } = clientWith();
  await Promise.all([send(), send(), send()]);
  expect(sent.map(({ at }) => at)).toEqual([0, 150, 300]);
});

// The waits double: 1000, 2000 and 4000 ms put the starts at 0, 1000, 3000 and 7000. A fifth
// request would get 200, so the outcome 429 shows that the client stops after four. The stream in
// the last row never closes, so the timeout has to cover reading the body too.
test.each<[string, Answer[], number | string, number[]]>([
  ["backs off", [429, 502, 504, 429].map((status) => reply(status)), 429, [0, 1000, 3000, 7000]],
  ["waits as told", [reply(503, { "retry-after": "2" })], 200, [0, 2000]],
  ["ignores a date", [reply(503, { "retry-after": "Fri, 1 Jan 2027" })], 200, [0, 1000]],
  [
    "won't wait long",
    [reply(503, { "retry-after": "31" })],
    "网盘请求失败（503），请稍后重试。",
    [0],
  ],
  ["leaves other statuses", [reply(500)], 500, [0]],
  [
    "leaves network failures",
    [() => Promise.reject(new Error("ECONNRESET"))],
    "网盘连接被拒绝或中断，请检查网络后重试。",
    [0],
  ],
  ["times out", [silence], "连接网盘超时，请重试。", [0]],
  ["times out in a body", [reply(200, {}, new ReadableStream())], "连接网盘超时，请重试。", [0]],
])("retrying %s", async (_, answers, outcome, starts) => {
  const { send, sent } = clientWith(...answers);
  expect(await send()).toBe(outcome);
  expect(sent.map(({ at }) => at)).toEqual(starts);
});

test.each([
  ["a request", silence],
  ["the wait for a retry", reply(503)],
])("cancelling cuts %s", async (_, answer) => {
  const { send, sent } = clientWith(answer);
  const controller = new AbortController();
  // For the 503, this falls within the 1000 ms wait before the second try.
  setTimeout(() => controller.abort(), 500);
  expect(await send("GET", FILE, controller.signal)).toBe("同步已取消。");
  expect(Date.now()).toBe(500);
  // With a signal that is already aborted nothing may be sent, so the count stays at one.
  expect(await send("GET", FILE, controller.signal)).toBe("同步已取消。");
  expect(sent).toHaveLength(1);
});

describe("redirects", () => {
  // Each hop has a path of its own, so the limit on their number is tested and not the check for
  // circles.
  const hops = (count: number) => Array.from({ length: count }, (_, n) => moved(`/${n}`));
  // A plain object, because the Response constructor refuses status 0.
  const opaque = { status: 0, statusText: "", headers: new Headers(), body: null };

  // The last column has one entry for each request sent, true if it carried the password. Once a
  // redirect has left the original address the password stays off, even when a later one leads
  // back. In the circle, a leads to b and b to a, and the third request isn't sent. With six hops
  // the sixth request still goes out, but its redirect isn't followed.
  test.each<[string, DavMethod, Answer[], number | string, boolean[]]>([
    ["to the same folder", "PROPFIND", [moved("a/", 301)], 200, [true, true]],
    ["to another path", "GET", [moved("b")], 200, [true, false]],
    [
      "away and back",
      "GET",
      [moved("//cdn.example"), moved(`${FILE}/`)],
      200,
      [true, false, false],
    ],
    ["of a write", "PUT", [moved("b", 307)], UNSAFE, [true]],
    ["of a write by 303", "PUT", [moved("a/", 303)], UNSAFE, [true]],
    ["to plain HTTP", "GET", [moved("http://dav.example/dav/sync/a")], UNSAFE, [true]],
    ["with an account", "GET", [moved("https://x@cdn.example/")], UNSAFE, [true]],
    ["to nowhere", "GET", [reply(302)], UNSAFE, [true]],
    ["in a circle", "GET", [moved("b"), moved("a")], TOO_MANY, [true, false]],
    ["five times", "GET", hops(5), 200, [true, ...Array(5).fill(false)]],
    ["six times", "GET", hops(6), TOO_MANY, [true, ...Array(5).fill(false)]],
    ["hidden", "GET", [opaque], "浏览器无法读取网盘重定向，请在手机 App 中连接。", [true]],
  ])("%s", async (_, method, answers, outcome, withPassword) => {
    const { send, sent } = clientWith(...answers);
    expect(await send(method)).toBe(outcome);
    expect(sent.map(({ authorized }) => authorized)).toEqual(withPassword);
  });
});

// The handshake failure also says “timed out”, so it holds the certificate patterns ahead of the
// timeout ones. The proxy code in lower case needs matching without regard to case. The bare
// string isn't an Error, so its words aren't read.
test.each([
  [new Error("fetch failed", { cause: Object.assign(new Error(), { code: "ENOTFOUND" }) }), "DNS"],
  [new Error("javax.net.ssl.SSLHandshakeException: Read timed out"), "证书"],
  [new Error("net::err_proxy_connection_failed"), "代理"],
  [new Error("java.net.SocketTimeoutException"), "超时"],
  ["ECONNREFUSED", "无法连接网盘"],
])("names the kind of a network failure: %s", (failure, text) => {
  expect(davNetworkError(failure).message).toContain(text);
});
