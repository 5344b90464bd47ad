/*
 * Applies a metadata change to a character, plot stage or draft section and reports which fields
 * it covered. Each kind accepts its own subset: characters take a title or a move, stages a title
 * or description, and sections a title only. Titles are kept both on the object and on its
 * documents, so a rename updates them together. Refused changes throw before any result is
 * returned.
 */
import type { AgentEditChange } from "@/domain/agent/tools/intents";
import { numbered } from "@/domain/books/edits";
import type { BookProjectManifest } from "@/domain/books/manifest";
import { inOrder, moved } from "@/domain/core/lists/in-order";
import { type BookDocumentTarget, characterStateTitle } from "./locations";

type MetadataChange = Extract<AgentEditChange, { readonly mode: "metadata" }>;

export interface BookMetadataEdit {
  readonly manifest: BookProjectManifest;
  readonly changedFields: readonly string[];
}

export function applyBookMetadata(
  manifest: BookProjectManifest,
  { kind, id }: BookDocumentTarget,
  change: MetadataChange,
  time: string,
): BookMetadataEdit {
  // Tests for the presence of the key, whatever its value. What passes can only carry title,
  // description and move, which the functions below destructure.
  if ("summary" in change || "order" in change || "status" in change) {
    throw new Error("该短篇或剧本目标不支持 summary/order/status 元数据。");
  }
  switch (kind) {
    case "character":
      return applyCharacterMetadata(manifest, id, change, time);
    case "plot_stage":
      return applyStageMetadata(manifest, id, change, time);
    case "draft_section":
      return applySectionMetadata(manifest, id, change, time);
    case "character_overview":
      throw new Error("该短篇或剧本目标不支持元数据编辑。");
  }
}

function applyCharacterMetadata(
  manifest: BookProjectManifest,
  id: string,
  { title, description, move }: MetadataChange,
  time: string,
): BookMetadataEdit {
  if (description !== undefined) throw new Error("character 的 meta 不接受 description。");
  const { characterStructure: characters } = manifest;
  // Sorted by order so that a move works on the visible sequence. Text format gives an empty list,
  // so existing throws before withItems could add items to it.
  const items = characters.format === "list" ? inOrder(characters.items) : [];
  const item = existing(items, id);
  const withItems = (edited: typeof items) => ({
    ...manifest,
    characterStructure: { ...characters, items: edited },
  });

  // Move alone reorders and title alone renames; both together or neither reach the error below.
  if (move !== undefined && title === undefined) {
    const reordered = moved(items, item, move);
    // An item already first or last has nowhere further to go, and that is reported rather than
    // recorded as an edit without effect.
    if (!reordered) throw new Error("人物条目已经位于列表边界。");
    return { manifest: withItems(numbered(reordered)), changedFields: ["move"] };
  }
  if (move !== undefined || title === undefined) {
    throw new Error("人物 meta 必须且只能选择 title 或 move。");
  }
  if (isTitleTaken(items, id, title)) throw new Error("已存在同名人物条目。");
  // The item and its document each store the title, so the rename is made in both.
  const renamed = withItems(replaced(items, { ...item, title }));
  return {
    manifest: withDocumentTitle(renamed, item.documentId, title, time),
    changedFields: ["title"],
  };
}

function applyStageMetadata(
  manifest: BookProjectManifest,
  id: string,
  change: MetadataChange,
  time: string,
): BookMetadataEdit {
  if (change.move) throw new Error("剧情结构排序由界面管理，plot_stage 的 meta 不接受 move。");
  // Lists the fields the change sent, not those that differ: resending the current title still
  // yields ["title"].
  const changedFields = ["title", "description"].filter((field) => field in change);
  if (changedFields.length === 0) throw new Error("没有适用于剧情结构的元数据变化。");
  const stage = existing(manifest.plotStages, id);
  // Fields not sent keep their stored values, and the checks below run on the combined result.
  const { title = stage.title, description = stage.description } = change;
  if (description.trim() === "") throw new Error("剧情结构说明不能为空。");
  if (isTitleTaken(manifest.plotStages, id, title)) throw new Error("已存在同名剧情结构。");

  const plotStages = replaced(manifest.plotStages, { ...stage, title, description });
  // An edit of the description alone leaves the document and its time untouched.
  const titled =
    title === stage.title ? manifest : withDocumentTitle(manifest, stage.documentId, title, time);
  // The spread still carries the old stages, so the new list has to come after it.
  return { manifest: { ...titled, plotStages }, changedFields };
}

function applySectionMetadata(
  manifest: BookProjectManifest,
  id: string,
  { title, description, move }: MetadataChange,
  updatedAt: string,
): BookMetadataEdit {
  if (title === undefined || description !== undefined || move !== undefined) {
    throw new Error("正文小节 meta 只支持 title；排序由界面管理。");
  }
  const { draft } = manifest;
  // Section titles are compared exactly, so "Act" and "act" count as different; characters and
  // stages ignore case.
  if (draft.sections.some((other) => other.id !== id && other.title === title)) {
    throw new Error("正文目录已存在同名小节。");
  }
  const section = existing(draft.sections, id);
  // One rename reaches the section and both of its documents, with the state title derived anew
  // from the section's.
  const sections = replaced(draft.sections, {
    ...section,
    title,
    body: { ...section.body, title, updatedAt },
    characterState: { ...section.characterState, title: characterStateTitle(title), updatedAt },
    updatedAt,
  });
  return {
    manifest: { ...manifest, draft: { ...draft, sections, updatedAt } },
    changedFields: ["title"],
  };
}

interface Titled {
  readonly id: string;
  readonly title: string;
}

function existing<T extends Titled>(entries: readonly T[], id: string): T {
  const entry = entries.find((one) => one.id === id);
  if (!entry) throw new Error("短篇或剧本目标不存在。");
  return entry;
}

function replaced<T extends Titled>(entries: readonly T[], changed: T): readonly T[] {
  return entries.map((entry) => (entry.id === changed.id ? changed : entry));
}

function isTitleTaken(entries: readonly Titled[], ownId: string, title: string): boolean {
  const caseless = title.toLowerCase();
  // The entry's own id is left out, so a title can change only in case, from "act" to "Act".
  return entries.some((entry) => entry.id !== ownId && entry.title.toLowerCase() === caseless);
}

function withDocumentTitle(
  manifest: BookProjectManifest,
  documentId: string,
  title: string,
  updatedAt: string,
): BookProjectManifest {
  // Throws when the document is missing, so a rename cannot leave an object whose document kept
  // the old title.
  const document = { ...existing(manifest.documents, documentId), title, updatedAt };
  return { ...manifest, documents: replaced(manifest.documents, document) };
}
