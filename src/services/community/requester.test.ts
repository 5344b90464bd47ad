import { afterEach, expect, test, vi } from "vitest";
import { memoryPlatform } from "@/platform/memory/platform";
import type { HttpFetch } from "@/platform/platform";
import { MARKETPLACE_SESSION_KEY } from "./credentials";
import { HttpFeedbackGateway } from "./feedback/gateway";
import { createMarketplaceGateway } from "./marketplace/gateway";
import { MARKETPLACE_RESPONSE_LIMIT, marketplaceBaseUrl } from "./requester";

const REF = { contentType: "skill", id: "a" } as const;
const LOGIN = { username: "ann", password: "secret" };
const FUTURE = "2999-01-01T00:00:00.123456789Z";
const USER = { id: "u", username: "ann", created_at: "2026-01-01T00:00:00Z" };
const INCOMPATIBLE = "技能广场返回的数据格式不兼容，请更新应用或稍后重试。";

const entry = (changes: object = {}) =>
  JSON.stringify({ schemaVersion: 1, token: "qmtoken_a", expiresAt: FUTURE, ...changes });
const answering =
  (body: string, status = 200): HttpFetch =>
  async () =>
    new Response(body, { status });
const silent: HttpFetch = (_, request) =>
  new Promise((_, reject) => request?.signal?.addEventListener("abort", reject));

async function gatewayOn(fetch: HttpFetch, stored = entry(), baseUrl = "https://service.test") {
  const configuration = { publicModelService: { baseUrl, configured: false } };
  const platform = memoryPlatform({ fetch, configuration });
  await platform.secrets.set(MARKETPLACE_SESSION_KEY, stored);
  const readEntry = () => platform.secrets.get(MARKETPLACE_SESSION_KEY);
  return { gateway: createMarketplaceGateway(platform), readEntry };
}

afterEach(() => void vi.useRealTimers());

test("only a plain HTTPS address configures the community", async () => {
  expect(marketplaceBaseUrl(" https://a.test/api/// ")).toBe("https://a.test/api");
  const refused = [
    "http://a.test",
    "https://u:p@a.test",
    "https://a.test?x",
    "https://a.test#x",
    "a",
    1,
  ];
  expect(refused.map(marketplaceBaseUrl).join("")).toBe("");
  const { gateway } = await gatewayOn(silent, entry(), "http://a.test");
  await expect(gateway.login(LOGIN)).rejects.toThrow("当前环境未配置技能广场服务。");
});

test.each([
  ["/auth/login", 401, "invalid_login", "用户名或密码错误。"],
  ["/auth/login", 401, "constructor", "技能广场登录已失效，请重新登录。"],
  ["/auth/register", 500, "", "账号请求失败（500），请稍后重试。"],
  ["/me/email", 405, "", "邮箱验证接口暂不可用，请联系管理员检查服务端版本和路由配置。"],
  ["/skills", 418, "", "技能广场请求失败（418）。"],
])("%s refused with %i %s", async (path, status, code, message) => {
  const { gateway } = await gatewayOn(answering(JSON.stringify({ error: { code } }), status));
  await expect(gateway.send("POST", path)).rejects.toMatchObject({ detail: { message, status } });
});

test("an answer is read up to its limit, and needs the envelope", async () => {
  const send = async (body: string) => (await gatewayOn(answering(body))).gateway.send("GET", "/x");
  const full = '{"data":null}'.padEnd(MARKETPLACE_RESPONSE_LIMIT);
  expect(await send(full)).toBeNull();
  await expect(send(`${full} `)).rejects.toThrow("技能广场响应超过大小限制。");
  await expect(send("{}")).rejects.toThrow(INCOMPATIBLE);
});

test("a silent service times out: a read as such, a write as unconfirmed, feedback later", async () => {
  vi.useFakeTimers();
  const { gateway } = await gatewayOn(silent);
  const feedback = new HttpFeedbackGateway(gateway, { version: "1", platform: "android" });
  const caller = new AbortController();
  const messages: string[] = [];
  const calls = [
    gateway.detail(REF, true, caller.signal),
    gateway.detail(REF),
    gateway.delete(REF),
    feedback.submit({ content: "好", images: [] }),
  ];
  for (const call of calls) call.catch((failure) => messages.push(failure.message));

  await vi.advanceTimersByTimeAsync(11_999);
  caller.abort();
  await vi.advanceTimersByTimeAsync(0);
  expect(messages.splice(0)).toEqual(["技能广场请求已取消。"]);
  await vi.advanceTimersByTimeAsync(48_000);
  expect(messages.splice(0)).toEqual([
    "技能广场请求超时，请稍后重试。",
    "提交结果尚未确认，请到“我的发布”刷新核对后再操作。",
  ]);
  await vi.advanceTimersByTimeAsync(1);
  expect(messages).toEqual(["提交结果尚未确认，请到“我的反馈”刷新核对后再操作。"]);
  expect(vi.getTimerCount()).toBe(0);
});

test.each([
  ["an expired token", { expiresAt: "2020-01-01T00:00:00Z" }],
  ["a newer record", { schemaVersion: 2 }],
  ["an overlong token", { token: "qmtoken_".padEnd(2049, "a") }],
])("%s is deleted and never sent", async (_, changes) => {
  const { gateway, readEntry } = await gatewayOn(silent, entry(changes));
  await expect(gateway.list({})).rejects.toMatchObject({ detail: { status: 401 } });
  expect(await readEntry()).toBeNull();
});

test("an unreadable entry is reported and kept", async () => {
  const { gateway, readEntry } = await gatewayOn(silent, "{");
  await expect(gateway.session()).rejects.toThrow("无法读取技能广场登录，请重新登录。");
  expect(await readEntry()).toBe("{");
});

test.each([
  ["qmtoken_", FUTURE, INCOMPATIBLE],
  ["other_abcdef", FUTURE, INCOMPATIBLE],
  ["qmtoken_a", "2020-01-01T00:00:00Z", "登录会话已过期，请重试。"],
])("a sign-in answered with %s until %s stores nothing", async (token, expires_at, message) => {
  const data = { token, expires_at, user: USER };
  const { gateway, readEntry } = await gatewayOn(answering(JSON.stringify({ data })), "");
  await expect(gateway.login(LOGIN)).rejects.toThrow(message);
  expect(await readEntry()).toBe("");
});

test("of two sign-ins, the later one holds even when the earlier is answered last", async () => {
  const waiting: ((response: Response) => void)[] = [];
  const { gateway, readEntry } = await gatewayOn(
    () => new Promise((resolve) => waiting.push(resolve)),
  );
  const answer = (at: number, token: string) =>
    waiting[at]?.(Response.json({ data: { token, expires_at: FUTURE, user: USER } }));
  const [first, second] = [gateway.login(LOGIN), gateway.login(LOGIN)];
  await expect.poll(() => waiting.length).toBe(2);
  answer(1, "qmtoken_second");
  expect(await second).toMatchObject({ authenticated: true, user: { displayName: "ann" } });
  answer(0, "qmtoken_first");
  await expect(first).rejects.toThrow("登录操作已取消。");
  expect(await readEntry()).toBe(entry({ token: "qmtoken_second" }));
});
