// From the arguments of a book's tools to what the executor is asked to do.
import { provisionalId } from "@/agent/toolkit/stable-token";
import {
  resolveWritingEditSummary,
  textChange,
  withoutIdleContent,
} from "@/agent/writing/tools/edits";
import { refuse, trimmedOrRefuse } from "@/agent/writing/tools/execution";
import type { WritingAgentTarget } from "@/domain/agent/targets";
import {
  type AgentCreateIntent,
  agentCreateIntentSchema,
} from "@/domain/agent/tools/create-intents";
import type { AgentEditChange } from "@/domain/agent/tools/intents";
import type { ToolIntentOf } from "@/domain/agent/workspace-port";
import { MAX_BOOK_PLOT_STAGES } from "@/domain/books/manifest";
import { parse } from "@/domain/core/schema";
import type { BookCreateArguments, BookDeleteArguments, BookEditArguments } from "./contracts";
import {
  type BookScope,
  type BookToolEntry,
  findBookEntry,
  resolveBookEditKind,
  resolveBookTarget,
  sectionNoun,
} from "./state";

/**
 * Compared with >= before a section is added, so with 99 sections one more is accepted and the
 * next is refused. The list it is compared with already includes the sections this run has
 * proposed.
 */
const MAX_DRAFT_SECTIONS = 100;

/**
 * What differs between the kinds that can be created. A fields function first refuses arguments
 * its kind can't take, then returns the extra keys of the intent. The noun is a function because a
 * section is called differently in a script and in a short story.
 */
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
  // The call to fields runs while this object is being built, so its refusals, worded for the
  // model, come before any complaint from the schema. A blank summary falls back to the default
  // one.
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
  // In text style all characters share one manuscript, so there is no list for an entry to join.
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
  // A description of spaces trims to the empty string and is refused like a missing one.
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
  // A blank after_id means the end of the list, just like an omitted one. Any other value must be
  // the id of a known section; unlike the id of an edit, it is not matched against titles.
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

/**
 * The test is against undefined, so even an empty string counts as given. Names are reported in
 * the order of the list passed in, for example meta.description、meta.after_id.
 */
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

/**
 * Ignores case and the spaces around the new title, so "lin " collides with an existing "Lin".
 */
function isTitleTaken({ meta }: BookCreateArguments, entries: readonly BookToolEntry[]): boolean {
  const wanted = meta.title.trim().toLowerCase();
  return entries.some(({ title }) => title.toLowerCase() === wanted);
}

export function bookEditIntent(given: BookEditArguments, scope: BookScope): ToolIntentOf<"edit"> {
  // Must come before the count below: an empty content sent along with meta is dropped here, and
  // the call passes as a plain metadata edit instead of being refused for making two choices.
  const args: BookEditArguments = withoutIdleContent(given);
  const { content, replacements, meta } = args;
  // Compares with undefined rather than testing for truth, because content="" is a real choice: it
  // clears the text.
  if ([content, replacements, meta].filter((choice) => choice !== undefined).length !== 1) {
    refuse(
      'edit 必须且只能选择 content、replacements 或 meta。要清空正文，除对象与文档外只传 content="" 和 allow_overwrite_existing=true。',
    );
  }
  // The target can't be resolved without a kind, so an omitted one is worked out first. With meta
  // the purpose is "structure", which lets a section be renamed without naming a document; a text
  // edit of a section must name one.
  const kind = resolveBookEditKind(scope.state, args);
  const target = resolveBookTarget({ ...args, kind }, meta ? "structure" : "write", scope);
  // Only checks that there is something to search for. The trimmed result is discarded, so the
  // spaces around original_text still reach textChange and count in the match.
  for (const { original_text } of replacements ?? []) {
    trimmedOrRefuse(original_text, "original_text");
  }
  const change = textChange(args) ?? metadataChange(args);
  // A section has two texts, so the summary names the one being changed, as in 雨夜 · 正文. A metadata
  // edit touches neither and gets no suffix.
  const ofSectionText = target.kind === "draft_section" && !meta;
  const suffix = ofSectionText ? ` · ${target.document === "body" ? "正文" : "人物状态"}` : "";
  return {
    tool: "edit",
    target,
    summary: resolveWritingEditSummary(args.summary, `${titleOf(target, scope)}${suffix}`, args),
    change,
    allowOverwrite: args.allow_overwrite_existing === true,
  };
}

export function bookDeleteIntent(
  args: BookDeleteArguments,
  scope: BookScope,
): ToolIntentOf<"delete"> {
  const { kind } = args;
  const { characterFormat } = scope.state;
  const target = resolveBookTarget(args, "structure", scope);
  if (kind === "character_overview" && characterFormat === "list") {
    refuse("当前人物为条目样式，请用 kind=character 和人物条目 id 删除具体人物。");
  }
  // With a complete directory, resolveBookTarget has already refused this case. The check matters
  // for a run without a book directory, whose character format defaults to text.
  if (kind === "character" && characterFormat === "text") {
    refuse("当前人物为文本样式，请用 kind=character_overview、id=character_design 清空人物总稿。");
  }
  const section = sectionNoun(scope);
  const title = titleOf(target, scope);
  const summaries = {
    character_overview: "清空人物总稿内容，保留人物文本结构",
    character: `删除人物条目《${title}》及其文件`,
    plot_stage: `清空剧情阶段《${title}》的内容，保留剧情结构`,
    draft_section: `删除${section}《${title}》及其正文与人物状态文件`,
  };
  return { tool: "delete", target, summary: args.summary?.trim() || summaries[kind] };
}

/**
 * Leaves out the keys that were not given, so that they don't read as changes. An empty title is
 * skipped, while one made of spaces is truthy and gets refused.
 */
function metadataChange({
  meta: { title, description, move } = {},
}: BookEditArguments): AgentEditChange {
  return {
    mode: "metadata",
    ...(title && { title: trimmedOrRefuse(title, "meta.title") }),
    ...(description && { description: trimmedOrRefuse(description, "meta.description") }),
    ...(move && { move }),
  };
}

/**
 * Falls back to the id, because without a complete directory a target may be in none of the lists.
 */
function titleOf(target: WritingAgentTarget, { state }: BookScope): string {
  if (target.kind === "character_overview") return "人物概览";
  return findBookEntry(state, target)?.title ?? target.id;
}
