import type { IncomingHttpHeaders, ServerResponse } from "node:http";
import { inspect } from "node:util";
import { LLMock } from "@copilotkit/aimock";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import type { HttpFetch } from "@/platform/platform";
import { webRandom } from "@/platform/web-random";
import { standInServer } from "../../../tests/support/servers/stand-in";
import { KilnRemoteModelCatalog } from "./remote-catalog";
import { type ModelListRequest, resolveRemoteModelsUrl } from "./remote-request";

const KEY = "sk-secret";
const MEGABYTE = " ".repeat(1024 * 1024);

type Answer = (response: ServerResponse, page: number) => unknown;

function list(
  baseUrl: string,
  changes: Partial<ModelListRequest> = {},
  fetcher: HttpFetch = fetch,
) {
  const request = { provider: "openai", api: "openai-completions", baseUrl, apiKey: KEY } as const;
  return new KilnRemoteModelCatalog(fetcher, webRandom).list({ ...request, ...changes });
}

async function provider(answer: Answer) {
  const requests: { url: string | undefined; headers: IncomingHttpHeaders }[] = [];
  const url = await standInServer(({ url, headers }, response) =>
    answer(response, requests.push({ url, headers })),
  );
  return { url, requests };
}

const json =
  (body: (page: number) => unknown): Answer =>
  (response, page) =>
    response.end(JSON.stringify(body(page)));
const status =
  (code: number): Answer =>
  (response) =>
    response.writeHead(code, { location: "/elsewhere" }).end(`Bad key ${KEY}`);

afterEach(() => void vi.useRealTimers());

test.each([
  ["anthropic-messages", "https://a.test", "https://a.test/v1/models"],
  ["anthropic-messages", "https://a.test/V2/", "https://a.test/V2/models"],
  ["openai-completions", " http://a.test:81/v1/?key=1#top ", "http://a.test:81/v1/models"],
] as const)("the list of %s at %s", (api, baseUrl, url) => {
  expect(resolveRemoteModelsUrl({ api, baseUrl })).toBe(url);
});

test.each<[Partial<ModelListRequest>, string]>([
  [{ apiKey: " " }, "请先填写 API Key，再拉取可用模型。"],
  [{ baseUrl: " " }, "请先填写 API 地址，再拉取可用模型。"],
  [{ baseUrl: "no address" }, "API 地址格式无效。"],
  [{ baseUrl: "ftp://a.test" }, "API 地址只支持无内嵌凭据的 http 或 https。"],
  [{ baseUrl: "https://me:pass@a.test" }, "API 地址只支持无内嵌凭据的 http 或 https。"],
])("%j is refused before any request", async (changes, message) => {
  await expect(list("https://a.test", changes, () => expect.unreachable())).rejects.toMatchObject({
    detail: { code: "configuration", message },
  });
});

test.each<[Partial<ModelListRequest>, Record<string, unknown>]>([
  [{}, { authorization: `Bearer ${KEY}` }],
  [{ provider: "ollama", apiKey: "" }, { authorization: "Bearer ollama" }],
  [{ api: "google-generative-ai" }, { "x-goog-api-key": KEY }],
  [{ api: "anthropic-messages" }, { "x-api-key": KEY, "anthropic-version": "2023-06-01" }],
  [
    { api: "anthropic-messages", provider: "kimi-coding" },
    { "x-api-key": KEY, authorization: `Bearer ${KEY}`, "anthropic-version": "2023-06-01" },
  ],
  [
    { provider: "opencode-go" },
    { authorization: `Bearer ${KEY}`, "x-opencode-session": expect.any(String) },
  ],
])("%j sends its own headers and no others", async (changes, headers) => {
  const { url, requests } = await provider((response) => response.end(" "));
  expect(await list(url, changes)).toEqual([]);
  const sent = Object.entries(requests[0]?.headers ?? {}).filter(([name]) =>
    /^(x-|a[un])/.test(name),
  );
  expect(Object.fromEntries(sent)).toEqual(headers);
});

test.each([
  [
    "openai-responses",
    "after_id",
    (cursor: string) => ({ has_more: cursor !== "", last_id: cursor }),
  ],
  ["google-generative-ai", "pageToken", (cursor: string) => ({ nextPageToken: cursor })],
] as const)(
  "%s is read page by page, and the first record of an id holds",
  async (api, name, next) => {
    const { url, requests } = await provider(
      json((page) => ({
        data: [`m${4 - page}`, { id: "a", label: `第${page}页` }],
        ...next(page < 3 ? `${page}&=` : ""),
      })),
    );
    expect(await list(url, { api })).toEqual([
      { id: "a", label: "第1页" },
      { id: "m1" },
      { id: "m2" },
      { id: "m3" },
    ]);
    expect(requests.map(({ url }) => url)).toEqual([
      "/models",
      `/models?${name}=1%26%3D`,
      `/models?${name}=2%26%3D`,
    ]);
  },
);

test("stops at 2,000 models", async () => {
  const { url, requests } = await provider(
    json((page) => ({
      data: Array.from({ length: 1500 }, (_, n) => `${page}-${n}`),
      has_more: true,
      last_id: `${page}`,
    })),
  );
  expect([(await list(url)).length, requests.length]).toEqual([2000, 2]);
});

test.each<[string, Answer, string, string, number]>([
  ["a refused key", status(401), "authentication", "密钥无效或没有权限拉取模型列表。", 1],
  [
    "no list",
    status(404),
    "configuration",
    "当前 API 地址没有提供模型列表接口，请手动输入模型 ID。",
    1,
  ],
  ["a redirect", status(307), "server", "拉取模型失败（HTTP 307）。", 1],
  ["no JSON", status(200), "protocol", "模型列表响应格式无效。", 1],
  ["no cursor", json(() => ({ has_more: true })), "protocol", "模型列表缺少分页标识。", 1],
  [
    "a repeated cursor",
    json(() => ({ has_more: true, last_id: "a" })),
    "protocol",
    "模型列表分页信息无效。",
    2,
  ],
  [
    "endless pages",
    json((page) => ({ has_more: true, last_id: `${page}` })),
    "protocol",
    "模型列表分页超过限制，请手动输入模型 ID。",
    20,
  ],
  [
    "a declared 3 MB",
    (response) => response.writeHead(200, { "content-length": 3e6 }).flushHeaders(),
    "protocol",
    "模型列表响应超过大小限制。",
    1,
  ],
  [
    "a body without end",
    (response) => response.write(MEGABYTE.repeat(3)),
    "protocol",
    "模型列表响应超过大小限制。",
    1,
  ],
  [
    "pages that are too large together",
    json((page) => ({ has_more: true, last_id: `${page}`, MEGABYTE })),
    "protocol",
    "模型列表响应超过大小限制。",
    2,
  ],
  [
    "no answer",
    (response) => response.destroy(),
    "network",
    "无法连接模型服务，请检查 API 地址后重试。",
    1,
  ],
  [
    "half a body",
    (response) => response.write("[", () => response.socket?.end()),
    "network",
    "读取模型列表失败，请稍后重试。",
    1,
  ],
])("%s fails the listing", async (_, answer, code, message, requestCount) => {
  const { url, requests } = await provider(answer);
  const failure = await list(url).catch((error) => error);
  expect(failure.detail).toMatchObject({ code, message });
  expect(inspect(failure)).not.toContain(KEY);
  expect(requests).toHaveLength(requestCount);
});

test("a key that no header can carry is not quoted in the failure", async () => {
  const failure = await list("http://127.0.0.1:1", { apiKey: `${KEY}\n${KEY}` }).catch(
    (error) => error,
  );
  expect(failure.detail.code).toBe("network");
  expect(inspect(failure)).not.toContain(KEY);
});

test.each(["answer", "body"])(
  "one timer covers all pages, and ends the wait for the second %s",
  async (awaited) => {
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    const { url } = await provider((response, page) => {
      vi.advanceTimersByTime(page === 1 || awaited === "answer" ? 8000 : 0);
      if (page === 1) response.end(JSON.stringify({ has_more: true, last_id: "a" }));
      else if (awaited === "body") response.write("[]");
    });
    const slowBody: HttpFetch = async (address, request) => {
      const response = await fetch(address, request);
      if (address.includes("after_id")) setImmediate(() => vi.advanceTimersByTime(8000));
      return response;
    };
    await expect(list(url, {}, slowBody)).rejects.toThrow("拉取模型超时，请稍后重试。");
  },
);

test("lists the models of an independent mock server", async () => {
  const mock = new LLMock({ port: 0 });
  for (const model of ["writer-b", "writer-a"])
    mock.addFixture({ match: { model }, response: { content: "OK" } });
  const url = await mock.start();
  onTestFinished(() => mock.stop());
  const models = [{ id: "writer-a" }, { id: "writer-b" }];
  expect(await list(`${url}/v1`)).toEqual(models);
  expect(await list(url, { api: "anthropic-messages" })).toEqual(models);
  expect(await list(`${url}/api/v1`)).toMatchObject(
    models.map((model) => ({ ...model, contextWindow: expect.any(Number) })),
  );
});
