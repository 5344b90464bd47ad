// Moving one key's quota to another revokes the first for good, so an unknown outcome is never
// reported as a failure.
import * as v from "valibot";
import { type AppErrorCode, QuillmereError } from "@/domain/core/app-error";
import { parseAnswer } from "@/domain/official/protocol";
import { parseSiteQuota, type SiteQuota } from "./quota";

export interface SiteQuotaMerge {
  /** The amount in yuan, as the service wrote it. */
  readonly transferred: string;
  readonly quota: SiteQuota;
}

/**
 * Used both for a success answer that can't be read and for an error status that no known refusal
 * explains.
 */
export const MERGE_UNCONFIRMED = "未能确认额度转入结果，请先查询当前额度再操作。";
export const SAME_SOURCE_KEY = "来源密钥不能与当前密钥相同。";
export const SOURCE_KEY_MAX_LENGTH = 1024;
const INVALID_SOURCE_KEY = "来源密钥格式无效，请检查后重试。";

/**
 * The service's error codes, each with the first two arguments of the error to raise. In a Map, a
 * code such as "constructor" finds nothing, where a plain object would return an inherited member.
 */
const REFUSALS = new Map<string, readonly [AppErrorCode, string]>([
  ["invalid_api_key", ["authentication", "当前密钥无效，请重新添加小站密钥。"]],
  ["invalid_source_key", ["configuration", "来源密钥无效、已过期或已注销。"]],
  ["same_api_key", ["configuration", SAME_SOURCE_KEY]],
  ["unlimited_key", ["configuration", "无限额度密钥不能转入或接收额度。"]],
  ["source_quota_empty", ["configuration", "来源密钥没有可转入的剩余额度。"]],
  ["key_in_use", ["busy", "密钥正在使用中，请等待请求结束后重试。"]],
  ["quota_overflow", ["configuration", "转入后额度超出上限，无法增加额度。"]],
  ["invalid_request", ["configuration", INVALID_SOURCE_KEY]],
  [
    "quota_merge_unavailable",
    ["server", "额度转入服务暂时不可用，请先查询当前额度确认结果后再试。"],
  ],
]);

/**
 * Plain decimals such as "12.50" only: signs, exponents and a bare ".5" are refused.
 */
const amountSchema = v.pipe(v.string(), v.maxLength(100), v.regex(/^\d+(?:\.\d+)?$/));

/**
 * The pattern demands a time zone but would accept a month 13, which the parse then rejects.
 */
const timeSchema = v.pipe(
  v.string(),
  v.regex(/^\d{4}-\d\d-\d\dT\d\d:\d\d(?::\d\d(?:\.\d+)?)?(?:Z|[+-]\d\d:?\d\d)$/),
  v.check((time) => !Number.isNaN(Date.parse(time))),
);

/**
 * Only a completed transfer fits: the source key is revoked, and the amount has a digit other than
 * 0, so "0.00" fails. Any mismatch is reported as unconfirmed, since the transfer may have
 * happened.
 */
const mergeSchema = v.object({
  object: v.literal("api_key_quota_merge"),
  currency: v.literal("CNY"),
  transferred: v.pipe(amountSchema, v.regex(/[1-9]/)),
  source_revoked: v.literal(true),
  quota: v.object({
    object: v.literal("api_key_quota"),
    currency: v.literal("CNY"),
    queried_at: timeSchema,
    status: v.picklist(["active", "exhausted"]),
    unlimited: v.literal(false),
    total: amountSchema,
    used: amountSchema,
    remaining: amountSchema,
    expires_at: v.optional(timeSchema),
  }),
});

const refusalSchema = v.object({ error: v.object({ code: v.string() }) });

export function normalizeQuotaSourceKey(typed: string): string {
  // The length is measured after trimming, and whitespace inside the key is refused rather than
  // removed.
  const key = typed.trim();
  if (key === "") throw new QuillmereError("configuration", "请输入来源密钥。");
  if (key.length > SOURCE_KEY_MAX_LENGTH || /\s/.test(key)) {
    throw new QuillmereError("configuration", INVALID_SOURCE_KEY);
  }
  return key;
}

export function parseSiteQuotaMerge(answer: unknown): SiteQuotaMerge {
  const { transferred, quota } = parseAnswer(mergeSchema, answer, MERGE_UNCONFIRMED);
  // The quota's amounts become numbers here, "12.50" turning into 12.5, while `transferred` stays
  // text as it was written.
  return { transferred, quota: parseSiteQuota(quota, quota.queried_at) };
}

export function siteQuotaMergeHttpError(status: number, body: unknown): QuillmereError {
  // This comes before the body is read: after a 5xx the outcome is unknown, even if the body names
  // a refusal such as "key_in_use".
  if (status >= 500) {
    const message = "未能确认额度转入结果，请先查询当前额度确认结果后再试。";
    return new QuillmereError("server", message, status);
  }
  // False for a body of another shape and undefined for an unknown code; both fall through to the
  // status.
  const refusal = v.is(refusalSchema, body) && REFUSALS.get(body.error.code);
  if (refusal) return new QuillmereError(...refusal, status);
  // A 403 without a known code blames the key, while a 409 without one leaves the outcome open.
  return status === 401 || status === 403
    ? new QuillmereError("authentication", "当前密钥无效或没有访问权限。", status)
    : new QuillmereError("server", MERGE_UNCONFIRMED, status);
}
