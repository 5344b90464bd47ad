/*
 * Turns the texts of an old novel into those of the current format, in memory and without touching
 * storage. Manifest and index are parsed first and must have the same id. Then the novel is
 * converted, which fills the shared MovedFiles with new texts and references, and from these the
 * map of writes is put together. Any invalid or missing required file throws, so a caller gets a
 * complete result or none.
 */
import { parse } from "@/domain/core/schema";
import { serializeJson } from "@/domain/core/text/json-text";
import {
  LONG_WORKSPACE_INDEX_PATH,
  type LongWorkspaceFileReference,
} from "@/domain/novels/files/long-files";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongProjectManifest } from "@/domain/novels/long-manifest";
import {
  PROJECT_AGENT_RESOURCES_FILE,
  PROJECT_CONVERSATION_FILE,
  PROJECT_MANIFEST_FILE,
} from "@/storage/files/layout/project-paths";
import { convertedConversation } from "./converted-conversation";
import { convertedManifest } from "./converted-manifest";
import { convertedNovel } from "./converted-novel";
import { markedJson } from "./marked-json";
import { MovedFiles } from "./moved-files";
import { longProjectManifestSchema } from "./old-manifest";
import { oldNovelCopies } from "./old-novel-copy";
import { MOVED_FILES } from "./selection-redirect";
import { parseOrMigrateLongWorkspaceIndexV2 } from "./version-2";

export interface MigratedNovel {
  readonly manifest: LongProjectManifest;
  readonly index: LongWorkspaceIndex;
  /** The new texts by their paths, among them a copy of each old one. */
  readonly writes: ReadonlyMap<string, string>;
  /** Where each document has gone, by its old id. */
  readonly referenceMap: ReadonlyMap<string, LongWorkspaceFileReference>;
}

/** Migrates a novel to the current format, given all of its texts by path. */
export function migrateMobileLongProject(files: ReadonlyMap<string, string>): MigratedNovel {
  const moved = new MovedFiles(files);
  // Goes through `textOf`, so a missing manifest or index throws instead of being parsed as empty.
  const required = (path: string) => markedJson(moved.textOf({ path }));

  const oldManifest = parse(longProjectManifestSchema, required(PROJECT_MANIFEST_FILE));
  const oldIndex = parseOrMigrateLongWorkspaceIndexV2(required(LONG_WORKSPACE_INDEX_PATH));
  if (oldIndex.bookId !== oldManifest.id) throw new Error("旧版长篇清单与索引身份不一致。");
  // Must come before `moved.texts` and `moved.references` are read below: both are empty until the
  // conversion has moved the files.
  const { index, commits } = convertedNovel(oldIndex, moved);
  // The bindings are optional: a missing or empty file is read as null.
  const bindings = markedJson(files.get(PROJECT_AGENT_RESOURCES_FILE) || "null");
  const manifest = convertedManifest(oldManifest, bindings, index.updatedAt);

  // Later entries win where paths are equal, so the records written below take precedence over
  // moved texts and copies.
  const writes = new Map([...moved.texts, ...oldNovelCopies(files)]);
  const write = (path: string, record: unknown) => writes.set(path, serializeJson(record));
  for (const { entry, record } of commits) write(entry.recordFile.path, record);
  // Old document ids in the chat are translated with the references. Without a converted chat
  // nothing is written, and the stored one stays.
  const chat = files.get(PROJECT_CONVERSATION_FILE) ?? "";
  const conversation = convertedConversation(chat, manifest.id, moved.references);
  if (conversation) write(PROJECT_CONVERSATION_FILE, conversation);
  write(PROJECT_MANIFEST_FILE, manifest);
  write(LONG_WORKSPACE_INDEX_PATH, index);
  write(MOVED_FILES, { schemaVersion: 1, references: Object.fromEntries(moved.references) });
  return { manifest, index, writes, referenceMap: moved.references };
}
