/*
 * Builds the tool that adds a new entry to the run's own library. Each call cleans the arguments,
 * checks the fields, merges name and description into the Markdown header and measures the result.
 * Once all of that has passed, the entry joins the scope's shared list and is marked as seen, so
 * that later calls of the run can find and edit it while it is still pending. A refusal is
 * returned as text before these two writes and leaves the scope as it was.
 */
import { Type } from "typebox";
import type { AgentTool } from "@/agent/loop/tool";
import { kilnStringEnum, textParameter } from "@/agent/toolkit/parameters";
import { LIBRARY_AGENT_ENTRY_MAX_CHARACTERS } from "@/domain/catalog/agent/limits";
import { createShortWorkspaceContentRevision } from "@/domain/catalog/content-revision";
import type { HeaderUpdate } from "@/domain/catalog/entry-lines";
import type { CatalogDomain } from "@/domain/catalog/kinds";
import type { MarkdownMetadata } from "@/domain/catalog/markdown-header";
import { updateMaterialMarkdownMetadata } from "@/domain/catalog/material-markdown";
import { parseSkillMarkdown, updateSkillMarkdownMetadata } from "@/domain/catalog/skill-markdown";
import { groupedDigits } from "@/domain/core/text/grouped-digits";
import { defineTool, type LibraryToolResult } from "./definition";
import { hasNamesake } from "./lookup";
import { MAX_MUTATION_TITLE_LENGTH, mutationResult } from "./mutations";
import type { ToolScope } from "./scope";
import type { LibraryToolEntry } from "./state";
import { DOMAIN_NOUNS, normalizedName, stageLabel } from "./wording";

/**
 * Name and description come from `MarkdownMetadata`. `fieldRefusal` takes the same shape, but with
 * the cleaned values and without a body.
 */
interface CreateArguments extends MarkdownMetadata {
  readonly stage_id: string;
  readonly title: string;
  readonly body?: string;
}

/**
 * The refusal in `fieldRefusal` spells this limit out as 1,000, so the two have to change
 * together.
 */
const MAX_DESCRIPTION_LENGTH = 1000;
/**
 * Caps only the part taken from the call id; the `pending:` prefixes and a collision suffix come
 * on top.
 */
const MAX_TOKEN_LENGTH = 180;

export function buildCreateTool(scope: ToolScope): AgentTool {
  const { domain } = scope.workspace;
  const noun = DOMAIN_NOUNS[domain];
  return defineTool({
    name: `create_${domain}_entry`,
    label: `创建${noun}条目`,
    description: `在当前${noun}库的允许栏目中创建一个条目。name 和 description 写入 Markdown 顶部 --- 说明头部，缺失则补充，已存在则覆盖，不新增 JSON 清单字段；body 保留正式正文与其他头部字段。只提交变更，保存状态以客户端为准；同分组其它库只读。`,
    parameters: Type.Object({
      stage_id: kilnStringEnum(scope.allowedStages, {
        description: `栏目：${scope.allowedStages.map((id) => `${id}＝${stageLabel(domain, id)}`).join("；")}。`,
      }),
      title: textParameter(
        1,
        MAX_MUTATION_TITLE_LENGTH,
        "资料库目录中的条目标题，通常与 name 相同。",
      ),
      name: textParameter(
        1,
        MAX_MUTATION_TITLE_LENGTH,
        `Markdown 头部的${noun}名称；以此参数覆盖 body 中已有的 name。`,
      ),
      description: textParameter(
        1,
        MAX_DESCRIPTION_LENGTH,
        `简要说明${noun}的用途、适用场景和何时使用；以此参数覆盖 body 中已有的 description。`,
      ),
      body: Type.Optional(textParameter(0, LIBRARY_AGENT_ENTRY_MAX_CHARACTERS)),
    }),
    executionMode: "sequential",
    run: (args, toolCallId) => createEntry(scope, args, toolCallId),
  });
}

function createEntry(
  scope: ToolScope,
  { stage_id: stageId, body = "", ...given }: CreateArguments,
  toolCallId: string,
): LibraryToolResult | string {
  const { workspace, entries } = scope;
  const { domain } = workspace;
  const title = given.title.trim();
  const name = normalizedName(given.name);
  const description = normalizedName(given.description);
  const refusal = fieldRefusal(scope, { stage_id: stageId, title, name, description });
  if (refusal) return `未创建：${refusal}`;
  const written = withHeader(domain, body, { name, description });
  if (!written.updated) return `未创建：${written.message}`;
  const { content } = written;
  // Measured after the merge, because the header adds to the text: a body just under the limit can
  // exceed it once name and description are in.
  if (content.length > LIBRARY_AGENT_ENTRY_MAX_CHARACTERS) {
    return `未创建：补齐 name 和 description 后正文超过 ${groupedDigits(LIBRARY_AGENT_ENTRY_MAX_CHARACTERS)} 个字符。请缩短内容后重试。`;
  }

  const token = pendingToken(toolCallId, entries);
  // The document id becomes the mutation's `creationId`. It has to stay the same through later
  // edits of this entry, which are sent as creations under that id.
  const entry: LibraryToolEntry = {
    entryId: `pending:${token}`,
    documentId: `pending:${domain}:${token}`,
    stageId,
    title,
    content,
    revision: createShortWorkspaceContentRevision(content),
    truncated: false,
    readOnly: false,
    pendingCreate: true,
    sourceLibraryId: workspace.libraryId,
    sourceLibraryTitle: workspace.title,
    isCurrentLibrary: true,
  };
  entries.push(entry);
  // Goes straight into `seen` and not through `markShown`: the model wrote this text itself, so
  // even a full replace in the same reply needs no read first.
  scope.seen.add(entry.entryId);
  const done = `已生成创建${DOMAIN_NOUNS[domain]}条目「${title}」的变更`;
  // A creation starts from nothing, so the base is the revision of the empty text, and the base
  // title equals the new one.
  const before = { title, content: "", revision: createShortWorkspaceContentRevision("") };
  return mutationResult(scope, entry, before, done);
}

function fieldRefusal(
  { workspace: { domain }, allowedStages, entries }: ToolScope,
  { stage_id: stageId, title, name, description }: CreateArguments,
): string | undefined {
  if (!allowedStages.includes(stageId)) {
    return `当前${DOMAIN_NOUNS[domain]}库不允许写入栏目 ${stageId}。`;
  }
  // A title of three spaces has enough characters for the schema and turns out empty only after
  // the trim.
  if (title === "") return "title 不能为空。";
  if (name === "" || description === "") return "name 和 description 均不能为空。";
  // The schema counts characters, a stored record UTF-16 units.
  const longest = Math.max(title.length, name.length);
  // An emoji can take two units: 130 of them are 130 characters for the schema but a `length` of
  // 260, which is over 256.
  if (longest > MAX_MUTATION_TITLE_LENGTH || description.length > MAX_DESCRIPTION_LENGTH) {
    return "title、name 最多 256 个字符，description 最多 1,000 个字符。";
  }
  // No `entryId` is passed, so the title is compared with all entries of the own library in that
  // stage, including those created earlier in the run and still pending.
  if (hasNamesake(entries, { stageId, title })) {
    return `栏目「${stageLabel(domain, stageId)}」中已存在同名条目「${title}」。`;
  }
  return undefined;
}

/**
 * For a material the merged header is the last step. A skill is parsed once more afterwards, so
 * that a text the parser rejects is refused with the parser's message and never staged.
 */
function withHeader(domain: CatalogDomain, body: string, metadata: MarkdownMetadata): HeaderUpdate {
  if (domain === "material") return updateMaterialMarkdownMetadata(body, metadata);
  const written = updateSkillMarkdownMetadata(body, metadata);
  if (!written.updated) return written;
  const skill = parseSkillMarkdown(written.content);
  return skill.valid ? written : { updated: false, message: skill.message };
}

/** Two call ids can give one token, and two creations with one id would be staged as one. */
function pendingToken(toolCallId: string, entries: readonly LibraryToolEntry[]): string {
  // Both `a:b` and `a/b` become `a-b`. If the first is already pending and the list holds 4
  // entries, the second gets `a-b-4`. An empty call id falls back to `entry`.
  const plain = toolCallId.replace(/[^A-Za-z0-9._-]/gu, "-").slice(0, MAX_TOKEN_LENGTH) || "entry";
  const isTaken = entries.some(({ entryId }) => entryId === `pending:${plain}`);
  return isTaken ? `${plain}-${entries.length}` : plain;
}
