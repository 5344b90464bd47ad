import { provisionalId } from "@/agent/toolkit/stable-token";
import { refuse, trimmedOrRefuse } from "@/agent/writing/tools/refusal";
import {
  type AgentCreateIntent,
  agentCreateIntentSchema,
} from "@/domain/agent/tools/create-intents";
import { MAX_BOOK_PLOT_STAGES } from "@/domain/books/manifest";
import { parse } from "@/domain/core/schema";
import type { BookCreateArguments } from "./contracts";
import { type BookToolEntry, findBookEntry } from "./state";
import { type BookScope, sectionNoun } from "./targets";

const MAX_DRAFT_SECTIONS = 100;

const CREATABLE = {
  character: { idPrefix: "character", noun: () => "人物", fields: characterFields },
  plot_stage: { idPrefix: "stage", noun: () => "剧情结构", fields: plotStageFields },
  draft_section: { idPrefix: "section", noun: sectionNoun, fields: sectionFields },
};

export function bookCreateIntent(
  args: BookCreateArguments,
  toolCallId: string,
  scope: BookScope,
): AgentCreateIntent {
  const { idPrefix, noun, fields } = CREATABLE[args.kind];
  const title = trimmedOrRefuse(args.meta.title, "meta.title");
  return parse(agentCreateIntentSchema, {
    tool: "create",
    workspaceType: scope.workspaceType,
    entity: args.kind,
    provisionalId: provisionalId(idPrefix, scope.runId, toolCallId),
    parentId: null,
    title,
    summary: args.summary?.trim() || `新建${noun(scope)}《${title}》`,
    initialContent: args.content ?? "",
    ...fields(args, scope),
  });
}

function characterFields(args: BookCreateArguments, { state }: BookScope): object {
  refuseMeta(args, ["description", "word_count_requirement", "after_id"]);
  refuseCharacterState(args);
  if (state.characterFormat === "text") {
    refuse(
      "当前人物为文本样式，不能创建独立人物条目。" +
        "请把所有人物写进同一份总稿：用 edit 修改 kind=character_overview、id=character_design。",
    );
  }
  if (isTitleTaken(args, state.characters)) refuse("已存在同名人物条目。");
  return { characterTypeId: null, afterId: null };
}

function plotStageFields(args: BookCreateArguments, { state }: BookScope): object {
  refuseMeta(args, ["word_count_requirement", "after_id"]);
  refuseCharacterState(args);
  const description = args.meta.description?.trim();
  if (!description) refuse("plot_stage 必须提供 meta.description。");
  if (state.plotStages.length >= MAX_BOOK_PLOT_STAGES) {
    refuse(`剧情结构最多支持 ${MAX_BOOK_PLOT_STAGES} 项。`);
  }
  if (isTitleTaken(args, state.plotStages)) refuse("已存在同名剧情结构。");
  return { description, afterId: null };
}

function sectionFields(args: BookCreateArguments, scope: BookScope): object {
  const { state } = scope;
  const noun = sectionNoun(scope);
  refuseMeta(args, ["description"]);
  if (state.draftSections.length >= MAX_DRAFT_SECTIONS) {
    refuse(`正文最多支持 ${MAX_DRAFT_SECTIONS} 个${noun}。`);
  }
  if (isTitleTaken(args, state.draftSections)) refuse(`正文目录已存在同名${noun}。`);
  const afterId = args.meta.after_id?.trim() || null;
  if (afterId && !findBookEntry(state, { kind: "draft_section", id: afterId })) {
    refuse(
      `找不到插入位置${noun} ${afterId}。请照抄正文目录中的 id，或不传 meta.after_id，追加到末尾。`,
    );
  }
  return {
    wordCountRequirement: args.meta.word_count_requirement?.trim() ?? "",
    afterId,
    initialCharacterState: args.character_state ?? "",
  };
}

function refuseMeta(
  { meta }: BookCreateArguments,
  names: readonly (keyof BookCreateArguments["meta"])[],
): void {
  const given = names.filter((name) => meta[name] !== undefined);
  if (given.length > 0) refuse(`当前 kind 不接受 meta.${given.join("、meta.")}。`);
}

function refuseCharacterState({ kind, character_state }: BookCreateArguments): void {
  if (character_state !== undefined) refuse(`${kind} 不接受 character_state。`);
}

function isTitleTaken({ meta }: BookCreateArguments, entries: readonly BookToolEntry[]): boolean {
  const wanted = meta.title.trim().toLowerCase();
  return entries.some(({ title }) => title.toLowerCase() === wanted);
}
