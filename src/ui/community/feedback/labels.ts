/*
 * Gives the display texts for a feedback's status and tag; a feedback without a tag is shown as
 * “其他”.
 */
import type { FeedbackStatus, FeedbackTag } from "@/domain/community/feedback";
import type { Labels } from "@/ui/community/labels";

export const feedbackStatusLabels: Labels<FeedbackStatus> = {
  open: "待处理",
  processing: "处理中",
  done: "已完成",
};

export function feedbackTagLabel(tag: FeedbackTag | undefined): string {
  return tag ? { bug: "问题反馈", feature: "新功能探讨" }[tag] : "其他";
}
