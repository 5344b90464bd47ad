/*
 * Reads a key's quota from the service's answer and brings its amounts to numbers, whether they
 * came as numbers or as text.
 */
import * as v from "valibot";
import { QuillmereError } from "@/domain/core/app-error";
import { parseAnswer } from "@/domain/official/protocol";

/** What a key of the official site may still spend. */
export interface SiteQuota {
  readonly queriedAt: string;
  readonly used: number;
  readonly unlimited: boolean;
  /** Both are null for an unlimited key. */
  readonly remaining: number | null;
  readonly total: number | null;
}

/**
 * An empty string is refused before the conversion, which would make it 0. Text such as "abc"
 * becomes NaN and fails the finite check.
 */
const amountSchema = v.pipe(
  v.union([v.number(), v.pipe(v.string(), v.nonEmpty(), v.transform(Number))]),
  v.finite(),
  v.minValue(0),
);

const quotaSchema = v.object({
  object: v.literal("api_key_quota"),
  used: amountSchema,
  unlimited: v.boolean(),
  remaining: v.nullish(amountSchema, null),
  total: v.nullish(amountSchema, null),
});

export function parseSiteQuota(answer: unknown, queriedAt: string): SiteQuota {
  const quota = parseAnswer(quotaSchema, answer, "小站额度响应格式无效。");
  const { used, unlimited, remaining, total } = quota;
  if (unlimited) return { queriedAt, used, unlimited, remaining: null, total: null };
  // Compared with null because 0 is a valid amount: a used-up key has 0 remaining.
  if (remaining === null || total === null) {
    throw new QuillmereError("protocol", "小站额度响应不完整。");
  }
  return { queriedAt, used, unlimited, remaining, total };
}
