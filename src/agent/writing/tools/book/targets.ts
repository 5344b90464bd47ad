import { refuse, trimmedOrRefuse } from "@/agent/writing/tools/refusal";
import { type WritingAgentTarget, writingAgentTargetSchema } from "@/domain/agent/targets";
import { parse } from "@/domain/core/schema";
import type { BookEditArguments, BookObjectKind } from "./contracts";
import {
  type BookToolState,
  findBookEntry,
  isListedKind,
  type ListedKind,
  listedEntries,
} from "./state";

/** What the tools of a short story or script check a call against. */
export interface BookScope {
  readonly runId: string;
  readonly workspaceType: "short" | "script";
  readonly state: BookToolState;
}

interface BookAddress {
  readonly kind: BookObjectKind | "draft";
  readonly id: string;
  readonly document?: "body" | "character_state" | undefined;
}

/** "structure" is a rename, move or delete, which concerns no single text of a section. */
type Purpose = "read" | "write" | "structure";

export function sectionNoun({ workspaceType }: BookScope): string {
  return workspaceType === "script" ? "剧集" : "章节";
}

export function resolveBookTarget(
  address: BookAddress,
  purpose: Purpose,
  scope: BookScope,
): WritingAgentTarget {
  const { kind } = address;
  const id = idOf(kind, trimmedOrRefuse(address.id, "id"), scope.state);
  const document = targetDocument(address, purpose);
  if (kind === "character_overview" && id !== "character_design") {
    refuse("人物概览的稳定 id 固定为 character_design。");
  }
  if (kind === "draft" && id !== "draft") refuse("正文目录的稳定 id 固定为 draft。");
  // Before the schema, so that a name given for an id gets the advice and not a pattern's message.
  if (isListedKind(kind) && scope.state.directoryComplete) assertKnownTarget(kind, id, scope);
  const { workspaceType } = scope;
  return parse(writingAgentTargetSchema, {
    workspaceType,
    kind,
    id,
    ...(document && { document }),
  });
}

/** A title stands for its id when no other object has it. */
function idOf(kind: BookAddress["kind"], given: string, state: BookToolState): string {
  if (!isListedKind(kind) || findBookEntry(state, { kind, id: given })) return given;
  const [entry, another] = listedEntries(state, kind).filter(({ title }) => title === given);
  return entry && !another ? entry.id : given;
}

/** `kind` may be left out where the call can only mean a section. */
export function resolveBookEditKind(
  state: BookToolState,
  { kind, id, document, meta }: BookEditArguments,
): BookObjectKind {
  if (kind) return kind;
  const renamesSection =
    meta?.title !== undefined && findBookEntry(state, { kind: "draft_section", id: id.trim() });
  if (document || renamesSection) return "draft_section";
  refuse(
    "无法确定修改对象。正文修改省略 kind 时必须指定 document=body 或 character_state；" +
      "小节改名请提供 kind=draft_section、稳定小节 id 和 meta.title，无需 document。",
  );
}

function targetDocument({ kind, document }: BookAddress, purpose: Purpose): string | undefined {
  if (kind === "draft") return document;
  if (kind !== "draft_section") {
    return document && refuse(`${kind} 目标不接受 document 参数。`);
  }
  if (document || purpose === "structure") return document ?? "body";
  const verb = purpose === "read" ? "读取" : "写入";
  refuse(`${verb} draft_section 必须指定 document=body 或 character_state。`);
}

function assertKnownTarget(kind: ListedKind, id: string, scope: BookScope): void {
  if (kind === "character" && scope.state.characterFormat === "text") {
    refuse("当前人物为文本样式，请使用 kind=character_overview、id=character_design。");
  }
  if (findBookEntry(scope.state, { kind, id })) return;
  const nouns = {
    plot_stage: "剧情结构",
    draft_section: sectionNoun(scope),
    character: "人物条目",
  };
  refuse(
    `不存在${nouns[kind]} ${id}。请用 read（kind=workspace，id=workspace）查询最新 id，并照抄完整的 id，不带标题和括号。`,
  );
}
