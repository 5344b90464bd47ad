/*
 * Rewords marketplace errors for teams, by status where a message is listed and otherwise by
 * swapping the plaza's name. Code and status are kept.
 */
import { QuillmereError } from "@/domain/core/app-error";
import { marketplaceError } from "@/services/community/errors";

/**
 * The key type includes undefined so that an error without a status can be looked up; it finds
 * nothing.
 */
const MESSAGE_BY_STATUS = new Map<number | undefined, string>([
  [400, "团队内容未通过校验，请检查名称、简介和成员配置。"],
  [404, "团队不存在或已下架，请刷新团队广场。"],
  [409, "团队发布状态已变化，请刷新后核对。"],
  [413, "团队配置超过大小限制，请精简成员提示词后再发布。"],
]);

/** `marketplaceError` in the plaza's words. */
export function teamMarketplaceError(failure: unknown, submitted = false): QuillmereError {
  const cause = marketplaceError(failure, submitted);
  const { code, status } = cause.detail;
  const message = MESSAGE_BY_STATUS.get(status) ?? cause.message.replace("技能广场", "团队广场");
  // An unchanged message needs no second error around it.
  if (message === cause.message) return cause;
  return new QuillmereError(code, message, { cause, ...(status !== undefined && { status }) });
}
