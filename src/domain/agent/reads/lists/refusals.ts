import { type LongEntityKind, longEntityKindForId } from "@/domain/agent/entity-kinds";

type HomeStage = "worldbuilding" | "character" | "plot";

export function leafScope(scopeId: string, call: string): Error {
  return new Error(
    `${scopeId} 是正文或叶子对象，没有结构化子列表；请使用 ${call}，不要再调用 list。`,
  );
}

/**
 * Refuses an id that a stage did not find. An id of a kind that the stage knows is simply missing;
 * any other belongs to another stage, which the message names.
 */
export function unlistedScope(
  scopeId: string,
  isOwnKind: (kind: LongEntityKind) => boolean,
  plotHint = "",
): Error {
  const kind = longEntityKindForId(scopeId);
  if (!kind || isOwnKind(kind)) {
    return new Error(`未找到范围 ${scopeId}；请使用当前上下文或上一次 list 返回的 scope_id。`);
  }
  const stage = homeStage(kind);
  const hint = stage === "plot" ? plotHint : "";
  return new Error(`范围 ${scopeId} 不能用于当前阶段；请改用 stage=${stage}。${hint}`);
}

export function homeStage(kind: LongEntityKind): HomeStage {
  if (kind === "worldbuilding_category" || kind === "worldbuilding_item") return "worldbuilding";
  return kind === "character" || kind === "character_overview" ? "character" : "plot";
}
