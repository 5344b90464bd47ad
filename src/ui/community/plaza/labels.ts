import type { AgentTeamMarketplaceSummary } from "@/domain/community/plaza/records";

export const TEAM_NOW_SHOWN = "已启用，团队会在广场显示。";

export function overviewText({ overview }: AgentTeamMarketplaceSummary): string {
  return overview || "作者还没有填写团队简介。";
}

export function likeLabel({ likedByMe, likeCount }: AgentTeamMarketplaceSummary): string {
  return `${likedByMe ? "已点赞" : "点赞"} · ${likeCount}`;
}

/** What pressing the like button does. */
export function likeAction({ likedByMe }: AgentTeamMarketplaceSummary): string {
  return likedByMe ? "取消点赞" : "点赞";
}
