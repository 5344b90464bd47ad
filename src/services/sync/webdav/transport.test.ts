/*
 * Runs the WebDAV transport over real HTTP against local servers and checks both what it returns
 * and what it sends. The first group uses servers that really store files; most later tests call
 * `intercept` to replace the answers with those of a particular, faulty or hostile server.
 * `transportTo` builds a fresh transport each time, so the folders that one transport remembers
 * are unknown to the next. Failures are compared by the message that the author of a text would
 * read.
 */
import { readdir } from "node:fs/promises";
import type { ServerResponse } from "node:http";
import { join } from "node:path";
import { text as textOf } from "node:stream/consumers";
import { describe, expect, onTestFinished, test } from "vitest";
import type { SyncConfig } from "@/domain/sync/config";
import { syncErrorMessage } from "@/domain/sync/errors";
import { memoryPlatform } from "@/platform/memory/platform";
import type { HttpFetch } from "@/platform/platform";
import { startWebDavServer } from "../../../../preview/webdav-server";
import { startNginx, testsWithNginx } from "../../../../tests/support/servers/nginx";
import { trustingFetch } from "../../../../tests/support/servers/trusting-fetch";
import { WebDavSyncTransport } from "./transport";

type Account = { endpoint: string; username: string; password: string };

/**
 * Sleeping returns at once, so spacing and retries happen in full but cost the tests no time.
 */
function transportTo(account: Account, directory = "sync", request: HttpFetch = trustingFetch) {
  const { endpoint, username, password } = account;
  const config: SyncConfig = {
    schemaVersion: 1,
    provider: "webdav",
    endpoint,
    username,
    directory,
    spaceId: null,
    deviceName: "手机",
    excludedKeys: [],
  };
  const { clock, random } = memoryPlatform();
  const sleep = async () => {};
  return new WebDavSyncTransport(config, password, request, { clock, random, sleep });
}

async function startServer() {
  // Each call starts a server of its own, which is closed when the calling test ends, so
  // intercepted answers don't leak into other tests.
  const server = await startWebDavServer();
  onTestFinished(server.close);
  return server;
}

describe.each([
  { name: "the server from npm", start: startServer, isThere: true },
  { name: "nginx, where it is installed", start: startNginx, isThere: testsWithNginx },
])("$name", ({ start, isThere }) => {
  test.runIf(isThere)("keeps folders and texts", async () => {
    const server = await start();
    const directory = "我的 书/同步";
    const transport = transportTo(server, directory);
    // Nothing exists yet, not even the sync folder: that reads as empty or null and is no failure.
    expect(await transport.list("spaces/a")).toEqual([]);
    expect(await transport.get("spaces/a/head.json")).toBeNull();
    await transport.test();
    // The connection test has made the folder and taken its own file away again.
    expect(await readdir(join(server.folder, directory))).toEqual([]);

    await transport.mkdir("spaces/a/sub");
    // This second transport remembers no folders, so it asks for existing ones again and must put
    // up with the server's refusal to make them twice.
    await transportTo(server, directory).mkdir("spaces/a/sub");
    // An empty text, a name with characters that need escaping in addresses and in XML, and a text
    // of 9 bytes times 200,000, or 1.8 MB, whose line ends must stay "\r\n".
    const texts = { "Z.json": "", "a&b 100%.json": "旧", "第一章.json": "雨🌧\r\n".repeat(200_000) };
    for (const [name, text] of Object.entries(texts)) {
      await transport.put(`spaces/a/${name}`, "to be replaced");
      await transport.put(`spaces/a/${name}`, text);
      expect(await transport.get(`spaces/a/${name}`)).toBe(text);
    }
    // Both sides use the default order by UTF-16 units, so a locale can't change the result.
    expect(await transport.list("spaces/a")).toEqual([...Object.keys(texts), "sub"].sort());

    await transport.remove("spaces/a/Z.json");
    // Removing a missing file succeeds, so a removal can be repeated.
    await transport.remove("spaces/a/Z.json");
    expect(await transport.get("spaces/a/Z.json")).toBeNull();
    const stranger = transportTo({ ...server, password: "错的" }, directory);
    await expect(stranger.test()).rejects.toThrow("网盘账号或应用密码不正确。");
  });
});

test("makes a folder once, and sends a Chinese account as UTF-8", async () => {
  const server = await startServer();
  server.intercept((_, response) => response.writeHead(201).end());
  const transport = transportTo({ ...server, username: "作者" }, "top/sync");
  await transport.mkdir("a");
  await transport.mkdir("a/b");
  const paths = server.requests.map(({ path }) => path.replace("/dav/top", ""));
  // The parent "top" is asked for on each call, since only folders from the sync folder downwards
  // are remembered. The second call therefore skips "/sync/" and "/sync/a/".
  expect(paths).toEqual(["/", "/sync/", "/sync/a/", "/", "/sync/a/b/"]);
  const basic = `Basic ${Buffer.from("作者:secret").toString("base64")}`;
  expect(server.requests[0]?.authorization).toBe(basic);
});

test("understands 坚果云's words for missing and for too many requests", async () => {
  const server = await startServer();
  const transport = transportTo(server);
  const answerAll = (status: number, exception: string) =>
    server.intercept((_, response) =>
      response.writeHead(status).end(`<d:error><s:exception>${exception}</s:exception></d:error>`),
    );
  // This 409 means a missing parent, so reading finds nothing. Making a folder has no such way out
  // and fails.
  answerAll(409, "AncestorsNotFound");
  expect(await transport.get("a/b")).toBeNull();
  expect(await transport.list("a/b")).toEqual([]);
  await expect(transport.mkdir("a/b")).rejects.toThrow("（409）");
  answerAll(409, "ConcurrentUpdate");
  await expect(transport.get("a/b")).rejects.toThrow("（409）");
  // 503 is retried first, so the message appears only after the fourth answer.
  answerAll(503, "BlockedTemporarily");
  await expect(transport.get("a/b")).rejects.toThrow("网盘请求过于频繁，请稍后重试。");
});

test.each([
  [404, "请检查服务器地址和同步目录"],
  [405, "空间不足"], // from a server that has answered MKCOL before
  [409, "请检查服务器地址和同步目录"],
  [423, "正被占用"],
  [500, "空间不足"],
  [507, "空间不足"],
  [418, "网盘请求失败（418），请稍后重试。"],
])("a refused upload (%i) says what to do", async (status, text) => {
  const server = await startServer();
  server.intercept((_, response) => response.writeHead(status).end());
  // If the upload went through, there would be no message and the check below would fail too.
  const message = await transportTo(server).put("a", "正文").catch(syncErrorMessage);
  expect(message).toContain(text);
});

test.each<[string, (transport: WebDavSyncTransport) => Promise<unknown>]>([
  ["connecting", (transport) => transport.test()],
  ["listing", (transport) => transport.list("a")],
  ["reading", (transport) => transport.get("a")],
  ["writing", (transport) => transport.put("a", "正文")],
])("a login page is called that when %s", async (_, request) => {
  const server = await startServer();
  // The last start leaves its doctype open, so the page has no html tag at all and must be known
  // by the doctype alone.
  for (const start of [
    "<html lang=zh>",
    "\n<!DOCTYPE html>",
    '<?xml version="1.0"?>\n<!DOCTYPE html ',
  ]) {
    server.intercept((_request, response) => response.end(`${start}<form>登录</form>`));
    // Writing gets the page for its PUT and again for the GET that checks it; that second page
    // settles that it is a login.
    const message = await request(transportTo(server)).catch(syncErrorMessage);
    expect(message).toContain("返回了登录页等网页");
  }
});

// A successful write may be answered with a web page. The transport then reads the file back and
// compares, which is why this server has to keep the text.
test("a page that tells what a write has done is no login page", async () => {
  const server = await startServer();
  let stored = "";
  server.intercept(async (request, response) => {
    if (request.method === "PUT") stored = await textOf(request);
    response.end(request.method === "GET" ? stored : "<!DOCTYPE html><title>OK</title>");
  });
  const transport = transportTo(server);
  await transport.mkdir("a");
  await transport.put("a/b", "正文");
  await transport.remove("a/b");
});

test("a connection test that reads back another text fails, and cleans up", async () => {
  const server = await startServer();
  // Only reads are falsified. The text starts with "<" but is no web page, so it gets as far as
  // the comparison.
  server.intercept(({ method }, response, serve) =>
    method === "GET" ? response.end("<待写>") : serve(),
  );
  await expect(transportTo(server).test()).rejects.toThrow("网盘读写验证失败。");
  // The file was really written, so an empty folder shows that it was removed after the failure.
  expect(await readdir(join(server.folder, "sync"))).toEqual([]);
});

describe("a hostile or broken server", () => {
  test("never gets the password to another host", async () => {
    const [server, other] = [await startServer(), await startServer()];
    const location = `${other.endpoint}sync/a`;
    // 307 keeps the method and body, so a client that simply followed it would repeat the upload
    // at the other host.
    server.intercept((_, response) => response.writeHead(307, { location }).end());
    other.intercept((_, response) => response.end("from a mirror"));
    const transport = transportTo(server);

    expect(await transport.get("a")).toBe("from a mirror");
    await expect(transport.put("a", "正文")).rejects.toThrow("网盘重定向地址不安全");
    await expect(transport.list("a")).rejects.toThrow("网盘重定向地址不安全");
    await expect(transport.mkdir("a")).rejects.toThrow("网盘重定向地址不安全");
    // One request without a password is all that arrives: the other three methods are refused
    // before anything is sent there.
    expect(other.requests).toEqual([
      { method: "GET", path: "/dav/sync/a", authorization: undefined },
    ]);
  });

  test("gets nothing without a trusted certificate", async () => {
    const server = await startServer();
    // The plain `fetch` lacks the trust in the test certificate that `trustingFetch` brings.
    const distrusting: HttpFetch = (url, request) => fetch(url, request);
    await expect(transportTo(server, "sync", distrusting).get("a")).rejects.toThrow("证书验证失败");
    // The TLS handshake fails before any request, and so before the password is sent.
    expect(server.requests).toEqual([]);
  });

  test("can't pass half a file off as a whole one", async () => {
    const server = await startServer();
    // The connection is cut once the first bytes are out, so the body never reaches its proper
    // end.
    server.intercept((_, response) => response.write("half", () => response.destroy()));
    await expect(transportTo(server).get("a")).rejects.toThrow("网盘连接被拒绝或中断");
  });

  // 2 ** 26 bytes are 64 MiB, twice the limit. The first server then sends a single byte and
  // stalls, so the declared length must be enough to refuse it; the second declares none, so the
  // bytes have to be counted.
  test.each<[string, (response: ServerResponse) => void]>([
    ["declared", (response) => response.writeHead(207, { "content-length": 2 ** 26 }).write("<")],
    ["endless", (response) => sendForEver(response.writeHead(207))],
  ])("can't fill the memory with a listing that is %s", async (_, answer) => {
    const server = await startServer();
    server.intercept((_request, response) => answer(response));
    await expect(transportTo(server).list("")).rejects.toThrow("同步文件超过安全读取限制。");
  });

  function sendForEver(response: ServerResponse): void {
    // Each MiB waits for the one before it, and the chain ends when a write fails because the
    // client has gone.
    response.write(" ".repeat(2 ** 20), (failure) => failure ?? sendForEver(response));
  }
});

describe("a listing in pages", () => {
  /** Page n is asked for by "?n", and has names of its own. */
  async function listed(pageOf: (page: number) => { names: number; next?: string }) {
    const server = await startServer();
    server.intercept(({ url = "" }, response) => {
      const page = Number(url.split("?")[1] ?? 0);
      const { names, next } = pageOf(page);
      const entries = Array.from(
        { length: names },
        (_, n) => `<response><href>${page}-${n}</href></response>`,
      );
      // The link for "first" comes before the one for "next", so the transport has to pick by
      // relation and not by position.
      response
        .writeHead(207, next ? { link: `<?0>; rel=first, <${next}>; rel="next"` } : {})
        .end(`<multistatus>${entries.join("")}</multistatus>`);
    });
    return transportTo(server).list("");
  }

  test("is read to its end", async () => {
    // Full pages are fine as long as another follows: 750 + 750 + 749 = 2249.
    const names = await listed((n) => (n < 2 ? { names: 750, next: `?${n + 1}` } : { names: 749 }));
    expect(names).toHaveLength(2249);
  });

  // 750 names without a next page may be a cut-off list. The 500,000 names take about 21 MB, under
  // the size limit, so they meet the same rule. "?1" leads to itself on the second page, and the
  // last case never ends, so the page limit stops it.
  test.each<[string, Parameters<typeof listed>[0]]>([
    ["网盘目录可能被截断，未使用不完整列表。", () => ({ names: 750 })],
    ["网盘目录可能被截断，未使用不完整列表。", () => ({ names: 500_000 })],
    ["网盘分页重复，未使用不完整目录。", () => ({ names: 1, next: "?1" })],
    ["网盘分页地址无效。", () => ({ names: 1, next: "other/" })],
    ["网盘分页地址无效。", () => ({ names: 1, next: "https://other.example/dav/sync/" })],
    ["网盘目录分页过多。", (n) => ({ names: 1, next: `?${n + 1}` })],
  ])("fails with %s", async (message, pageOf) => {
    await expect(listed(pageOf)).rejects.toThrow(message);
  });
});
