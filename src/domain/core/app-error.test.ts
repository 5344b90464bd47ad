import { expect, test } from "vitest";
import { appErrorSchema, QuillmereError, toAppError, wrapStorageError } from "./app-error";
import { safeParse } from "./schema";

const FALLBACK = "无法读取本地工作区文件。";

class NamedError extends Error {
  constructor(
    override readonly name: string,
    message = "x",
  ) {
    super(message);
  }
}

test.each([
  [new Error(" 同步文件夹不存在 "), "同步文件夹不存在"],
  [new NamedError("WriteVerificationError"), "本机文件写入后读回不一致，已停止写入以保护数据。"],
  [new NamedError("SchemaValidationError"), "本地工作区数据无法读取，请重试。"],
  [new NamedError("InvalidWorkspaceJsonError"), "本地工作区数据无法读取，请重试。"],
  [new NamedError("UnsafeWorkspacePathError"), "本地工作区文件路径无效。"],
])("what is about the author's storage is told: %s", (failure, message) => {
  expect(toAppError(failure)).toEqual({ code: "storage", message });
  expect(wrapStorageError(failure, FALLBACK).detail).toEqual({ code: "storage", message });
});

test.each([
  "同步失败 HTTPS://example.com",
  "同步失败 X-Authorization: a",
  "密钥 AccessKeyId",
  "同步失败 OSS abc",
  "密钥 sk-a1",
  "同步失败 dav://me:secret@host",
  "Arc must reference an existing volume.",
  " ",
])("what is not for the author's eyes is withheld whole: %s", (message) => {
  for (const failure of [new Error(message), message]) {
    expect(toAppError(failure)).toEqual({ code: "unknown", message: "发生未知错误，请重试。" });
    expect(wrapStorageError(failure, FALLBACK).message).toBe(FALLBACK);
  }
});

test("a failure without any message is told like every unknown one", () => {
  const failure = Object.assign(new Error(), { message: undefined });
  expect(toAppError(failure)).toEqual({ code: "unknown", message: "发生未知错误，请重试。" });
});

test("a wrapped failure keeps its cause, outside the detail that is shown and stored", () => {
  const cause = new Error("EIO");
  const wrapped = wrapStorageError(cause, FALLBACK);
  expect(wrapped.cause).toBe(cause);
  expect(wrapped.detail).toEqual({ code: "storage", message: FALLBACK });
});

test("a known failure stays what it is", () => {
  const failure = new QuillmereError("server", "服务不可用。", 503);
  expect(toAppError(failure)).toEqual({ code: "server", message: "服务不可用。", status: 503 });
  expect(wrapStorageError(failure, FALLBACK)).toBe(failure);
  expect(new QuillmereError("busy", "请稍候。").detail).not.toHaveProperty("status");
  expect(safeParse(appErrorSchema, { code: "busy", message: "", status: null }).success).toBe(
    false,
  );
});
