import { SUBAGENT_DRAW_MAX_COUNT } from "@/domain/conversation/replies/subagent-events";
import type { SubagentDrawSettings } from "@/domain/teams/draw-settings";
import { activeSubagentDraw } from "@/domain/teams/members";
import type { SubagentEntry } from "@/domain/teams/subagent-call";

export function subagentDrawSettings(entry: SubagentEntry): SubagentDrawSettings | undefined {
  return entry.kind === "member" ? activeSubagentDraw(entry.definition) : undefined;
}

export function subagentsAcceptDrawVariants(entries: readonly SubagentEntry[]): boolean {
  return entries.some((entry) => subagentDrawSettings(entry)?.countMode === "auto");
}

/** For the list of members that the calling agent reads. */
export function subagentDrawLabel({ countMode, count }: SubagentDrawSettings): string {
  return countMode === "auto"
    ? `［按需抽卡：最多 ${SUBAGENT_DRAW_MAX_COUNT} 份。要多个版本时在该任务的 draw_variants 里逐条写出每份的差异要求，条数即份数；不填只运行一次。系统择优后只返回选中的一份］`
    : `［抽卡×${count}：系统会自动生成 ${count} 份结果并择优，只返回选中的一份］`;
}
