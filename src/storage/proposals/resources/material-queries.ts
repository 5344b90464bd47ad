import type {
  AgentMaterialResult,
  MaterialRevision,
  ToolIntentOf,
} from "@/domain/agent/workspace-port";
import { parseMaterialMarkdown } from "@/domain/catalog/material-markdown";
import {
  type MaterialMetadata,
  materialPreview,
  resolveMaterialMetadata,
} from "@/domain/catalog/material-metadata";
import {
  bookResourceEntryShortName,
  matchByTiers,
  TITLE_SEPARATOR,
} from "@/domain/catalog/resource-titles";
import { textFrom, textStart } from "@/domain/core/text/cut-text";
import { assertNotStopped } from "@/storage/proposals/assert-not-stopped";
import type { CatalogEntryRead } from "./catalog-reader";
import type { BoundEntry } from "./descriptions";
import { bookAttachedContent, type ResourceToolSource } from "./tool-source";

const MATERIAL_QUERY_PAGE_SIZE = 32;
const MAX_NOTICES = 20;
const SNIPPET_LENGTH = 220;
const SNIPPET_LEAD = 40;
const CONFIGURED_NAME_MAX_LENGTH = 512;

type MaterialQuery = ToolIntentOf<"query_linked_material_entries">;

/** What a listing needs of a material's body. */
interface MaterialSummary {
  readonly revision: string;
  readonly metadata: MaterialMetadata;
  /** The header's name, uncut. */
  readonly configuredName: string | undefined;
  readonly hasBody: boolean;
}

interface Hit {
  readonly entry: BoundEntry;
  readonly summary: MaterialSummary;
  readonly snippet?: string;
}

/** Lists, searches or reads the materials of the source, which are all available. */
export function queryMaterialEntries(
  source: ResourceToolSource,
  query: MaterialQuery,
  signal: AbortSignal,
): Promise<AgentMaterialResult> {
  const call = new MaterialCall(source, query, signal);
  return query.mode === "read" ? call.readMaterial() : call.findMaterials();
}

/** One query, which collects what it could not read and goes on. */
class MaterialCall {
  private readonly notices: string[] = [];
  private readonly diagnostics: Set<string>;
  private readonly text: string;
  private readonly cursor: number;

  constructor(
    private readonly source: ResourceToolSource,
    private readonly query: MaterialQuery,
    private readonly signal: AbortSignal,
  ) {
    this.diagnostics = new Set(source.diagnostics);
    this.text = query.query?.trim() ?? "";
    this.cursor = query.cursor ?? 0;
  }

  async findMaterials(): Promise<AgentMaterialResult> {
    const found = await this.collectHits(this.source.entries, (entry) =>
      this.text === "" ? this.lookUp(entry) : this.search(entry),
    );
    const hits = found.filter(({ summary }) => summary.hasBody);
    return this.pageResult(`找到 ${hits.length} 条可读素材。`, this.pageOf(hits), hits.length);
  }

  async readMaterial(): Promise<AgentMaterialResult> {
    const targets = await this.resolveReadTargets();
    const [target] = targets;
    if (!target) {
      const lines = ["没有找到当前仍关联且可读取的素材；请刷新目录。", ...this.notices];
      return this.result(lines.join("\n"), 0, []);
    }
    if (targets.length === 1) return this.readTarget(target);
    const hits = await this.collectHits(this.pageOf(targets), (entry) => this.lookUp(entry));
    return this.pageResult("匹配到多个素材条目，请改用稳定 id（entry_id）。", hits, targets.length);
  }

  private async resolveReadTargets(): Promise<readonly BoundEntry[]> {
    const { text, source, query } = this;
    if (query.runtimeId !== null) {
      return source.entries.filter(({ descriptor }) => descriptor.runtimeId === query.runtimeId);
    }
    if (text === "") return [];
    const named = matchByTiers(source.entries, [
      ({ descriptor: { title, libraryTitle }, entryTitle }) =>
        title === text || libraryTitle + TITLE_SEPARATOR + entryTitle === text,
      ({ descriptor }) => descriptor.runtimeId === text,
      ({ descriptor }) => descriptor.entryId === text,
      ({ descriptor, entryTitle }) =>
        bookResourceEntryShortName(descriptor.title) === text || entryTitle === text,
    ]);
    if (named.length > 0) return named;
    const all = await this.collectHits(source.entries, (entry) => this.lookUp(entry));
    return all
      .filter(({ summary }) => summary.configuredName === text || summary.metadata.name === text)
      .map(({ entry }) => entry);
  }

  private async readTarget(entry: BoundEntry): Promise<AgentMaterialResult> {
    const { title, kind, runtimeId } = entry.descriptor;
    const read = await this.source.read(entry);
    const summary = summarize(entry, read);
    if (read.truncated) this.diagnostics.add("[content-truncated] 素材正文超过单次工具读取上限。");
    const { revision } = summary;
    const hasChanged = (this.query.expectedRevision ?? revision) !== revision;
    const blocks = [
      ...(hasChanged ? ["素材已在目录生成后更新，以下为最新原文。"] : []),
      `【${title}】（${kind}，id=${runtimeId}，revision=${revision}）`,
      bookAttachedContent(read),
      ...this.notices,
    ];
    return this.result(blocks.join("\n\n"), 1, [{ runtimeId, revision }]);
  }

  private async collectHits(
    entries: readonly BoundEntry[],
    examine: (entry: BoundEntry) => Promise<Hit | null>,
  ): Promise<readonly Hit[]> {
    const hits: Hit[] = [];
    for (const entry of entries) {
      const hit = await examine(entry).catch(() => this.unreadable(entry));
      if (hit) hits.push(hit);
    }
    return hits;
  }

  private async lookUp(entry: BoundEntry): Promise<Hit> {
    return { entry, summary: summarize(entry, await this.source.read(entry)) };
  }

  private async search(entry: BoundEntry): Promise<Hit | null> {
    const { runtimeId, title } = entry.descriptor;
    const read = await this.source.read(entry);
    const summary = summarize(entry, read);
    if (read.truncated) {
      this.diagnostics.add(`[content-truncated] ${runtimeId} 搜索只覆盖了读取上限内的正文。`);
    }
    const position = read.content.indexOf(this.text);
    const labels = [title, summary.configuredName, summary.metadata.description];
    if (position === -1 && !labels.some((label) => label?.includes(this.text))) return null;
    const around = textStart(textFrom(read.content, position - SNIPPET_LEAD), SNIPPET_LENGTH);
    return { entry, summary, snippet: materialPreview(around, SNIPPET_LENGTH) };
  }

  private unreadable({ descriptor: { title, runtimeId } }: BoundEntry): null {
    assertNotStopped(this.signal);
    if (this.notices.length < MAX_NOTICES) {
      this.notices.push(`素材「${title}」暂时无法读取，请刷新后重试。`);
    }
    this.diagnostics.add(`[entry-not-found] ${runtimeId} 的正文不存在或损坏。`);
    return null;
  }

  private pageOf<T>(all: readonly T[]): readonly T[] {
    return all.slice(this.cursor, this.cursor + MATERIAL_QUERY_PAGE_SIZE);
  }

  private pageResult(header: string, page: readonly Hit[], total: number): AgentMaterialResult {
    const next = this.cursor + MATERIAL_QUERY_PAGE_SIZE;
    const lines = [
      header,
      ...page.flatMap(hitLines),
      ...(next < total ? [`更多结果：使用相同查询参数并传 cursor=${next} 继续。`] : []),
      ...this.notices,
    ];
    const revisions = page.map(({ entry, summary: { revision } }) => ({
      runtimeId: entry.descriptor.runtimeId,
      revision,
    }));
    return this.result(lines.join("\n"), total, revisions);
  }

  private result(
    content: string,
    itemCount: number,
    entryRevisions: readonly MaterialRevision[],
  ): AgentMaterialResult {
    const diagnostics = [...this.diagnostics];
    return { content, complete: diagnostics.length === 0, itemCount, diagnostics, entryRevisions };
  }
}

function summarize(entry: BoundEntry, { content, descriptor }: CatalogEntryRead): MaterialSummary {
  const { name } = parseMaterialMarkdown(content);
  const { entryId: id } = entry.descriptor;
  return {
    revision: descriptor.updatedAt,
    metadata: resolveMaterialMetadata({ id, title: entry.entryTitle, content }),
    configuredName: name && name.length <= CONFIGURED_NAME_MAX_LENGTH ? name : undefined,
    hasBody: /\S/.test(content),
  };
}

function hitLines({ entry, summary: { metadata }, snippet }: Hit): readonly string[] {
  const { title, kind, runtimeId } = entry.descriptor;
  const label = metadata.descriptionSource === "excerpt" ? "正文摘录" : "说明";
  return [
    `- ${materialPreview(title, 240)} [${kind}]（id=${runtimeId}）`,
    `  名称：${metadata.name}`,
    `  ${label}：${metadata.description}`,
    ...(snippet === undefined ? [] : [`  命中片段：${snippet}`]),
  ];
}
