import { afterEach, expect, test, vi } from "vitest";
import type { HttpFetch } from "@/platform/platform";
import { readManagedJson } from "./read-json";

afterEach(() => void vi.useRealTimers());

const read = (fetcher: HttpFetch) => readManagedJson("https://a.cn", {}, fetcher);
const endless = () =>
  new ReadableStream({ pull: (body) => body.enqueue(new Uint8Array(300_000).fill(32)) });
const broken = () => new ReadableStream({ pull: (body) => body.error(new Error("reset")) });

test.each([
  ["超过大小限制", () => new Response(endless())],
  ["超过大小限制", () => new Response("1", { headers: { "content-length": "1000001" } })],
  ["空响应", () => new Response(null)],
  ["响应格式无效", () => new Response("<html>")],
  ["无法连接模型服务", () => new Response(broken())],
  ["密钥无效或没有访问权限", () => new Response(endless(), { status: 403 })],
  ["HTTP 302", () => new Response(null, { status: 302 })],
])("a bad answer fails with %s", async (text, answer) => {
  await expect(read(async () => answer())).rejects.toThrow(text);
});

test("the time limit covers a body that never ends", async () => {
  vi.useFakeTimers();
  const failure = read(async () => new Response(new ReadableStream())).catch(String);
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await failure).toContain("模型服务请求超时，请重试。");
});

test("a client's error, which may quote the key, is not passed on", async () => {
  const failure = await read(() => Promise.reject(new Error("Bad: sk-1"))).catch((error) => error);
  expect(failure).not.toHaveProperty("cause");
});
