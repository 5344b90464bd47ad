/*
 * Turns failures of the community service into errors the author can read. For a refusal, a known
 * code picks the message first, then the route, then the HTTP status. `withErrors` wraps a
 * client's operations so that their rejections pass through a describing function such as
 * `marketplaceError`, which also learns whether the operation was a write. An error's `status`
 * carries meaning beyond its text: it shows that the service did answer.
 */
import * as v from "valibot";
import { QuillmereError } from "@/domain/core/app-error";
import { SchemaValidationError } from "@/domain/core/schema";
import { jsonIn } from "@/storage/files/validated-json";

const MESSAGE_BY_CODE = new Map([
  ["invalid_email", "请输入有效邮箱。"],
  ["invalid_email_code", "验证码错误或已失效，请重新获取。"],
  ["email_send_limited", "验证码发送过于频繁，请稍后重试。"],
  ["email_service_unavailable", "邮件服务暂未开放，请稍后再试。"],
  ["email_delivery_failed", "验证码发送失败，请稍后重试。"],
  ["email_taken", "该邮箱已被其他账号使用。"],
  ["email_already_verified", "当前账号已验证邮箱，无需重复绑定。"],
  ["username_or_email_taken", "用户名或邮箱已被使用。"],
  ["invalid_login", "用户名或密码错误。"],
]);

const MESSAGE_BY_STATUS = new Map([
  [400, "提交内容未通过校验，请检查标题和技能正文。"],
  [401, "技能广场登录已失效，请重新登录。"],
  [403, "当前账号没有执行此操作的权限。"],
  [404, "内容不存在或已下架，请刷新广场。"],
  [409, "内容或账号发生冲突，请刷新后核对。"],
  [413, "提交内容超过大小限制，请减少技能数量或正文长度。"],
  [429, "操作过于频繁，请稍后再试。"],
]);

const EMAIL_ROUTES = new Set(["/auth/register/email-code", "/me/email-code", "/me/email"]);

const errorBodySchema = v.object({ error: v.object({ code: v.string() }) });

/** The service's code for a refusal, if it is one that has a message. */
export function readMarketplaceErrorCode(body: string): string | undefined {
  const refusal = jsonIn(body);
  if (!v.is(errorBodySchema, refusal)) return undefined;
  // An unknown code is dropped here, so that the status chooses the message instead.
  return MESSAGE_BY_CODE.has(refusal.error.code) ? refusal.error.code : undefined;
}

export function marketplaceHttpError(status: number, code = "", path = ""): QuillmereError {
  const message = MESSAGE_BY_CODE.get(code) ?? statusMessage(status, path);
  return new QuillmereError("network", message, status);
}

function statusMessage(status: number, path: string): string {
  const isEmailRoute = EMAIL_ROUTES.has(path);
  if (isEmailRoute && (status === 404 || status === 405)) {
    return "邮箱验证接口暂不可用，请联系管理员检查服务端版本和路由配置。";
  }
  // A 500 from "/auth/login" gets the account message with its number, while a 401 goes on to the
  // table below. The 404 and 405 of an email route are already handled above.
  if ((isEmailRoute || path.startsWith("/auth/")) && status !== 401) {
    return `账号请求失败（${status}），请稍后重试。`;
  }
  return MESSAGE_BY_STATUS.get(status) ?? `技能广场请求失败（${status}）。`;
}

/**
 * Any failure as the author reads it. `submitted` is for a write: without the service's verdict it
 * may have been applied all the same, so it is never sent again and the author is told to look.
 */
export function marketplaceError(cause: unknown, submitted = false): QuillmereError {
  if (cause instanceof QuillmereError) {
    const { code, status } = cause.detail;
    // No status on a network or protocol error means no verdict from the service. After a write, a
    // 409 is therefore returned as it is, but an oversized answer, which has no status, becomes
    // the unconfirmed message.
    const isOpen = (code === "network" || code === "protocol") && status === undefined;
    if (!(submitted && isOpen)) return cause;
  }
  // Comes before the format check: an unreadable answer to a write doesn't show whether the write
  // was applied.
  if (submitted) {
    const message = "提交结果尚未确认，请到“我的发布”刷新核对后再操作。";
    return new QuillmereError("network", message, { cause });
  }
  if (isFormatFailure(cause)) {
    const message = "技能广场返回的数据格式不兼容，请更新应用或稍后重试。";
    return new QuillmereError("protocol", message, { cause });
  }
  return new QuillmereError("network", "无法连接技能广场，请检查网络后重试。", { cause });
}

/**
 * `JSON.parse` throws a `SyntaxError` on malformed text.
 */
function isFormatFailure(failure: unknown): boolean {
  return failure instanceof SchemaValidationError || failure instanceof SyntaxError;
}

/**
 * Undefined also for a `QuillmereError` that was made without a status.
 */
export function httpStatusOf(failure: unknown): number | undefined {
  return failure instanceof QuillmereError ? failure.detail.status : undefined;
}

export function sessionChangedError(): QuillmereError {
  return new QuillmereError("configuration", "登录状态已变化，请重新操作。");
}

export function oversizedAnswerError(): QuillmereError {
  return new QuillmereError("protocol", "技能广场响应超过大小限制。");
}

/** Runs the operations of one client, with their failures in that client's words. */
export function withErrors(describe: (failure: unknown, submitted: boolean) => QuillmereError) {
  // An operation must fail through its promise, as an async function does; a synchronous throw
  // would get past `describe`.
  const runner =
    (submitted: boolean) =>
    <T>(operation: () => Promise<T>): Promise<T> =>
      operation().catch((failure) => {
        throw describe(failure, submitted);
      });
  return { asRead: runner(false), asWrite: runner(true) };
}
