/*
 * Fills an empty staging tree with everything a new workspace needs: the given works, an empty
 * document and conversation, the import marker and the sync metadata. The works are written first
 * and read back through the normal sync reader, and the rest follows only if they match what was
 * asked for. Any failure or cancellation is thrown and leaves a partial tree, which the caller has
 * to discard.
 */
import { createEmptyConversation } from "@/domain/conversation/conversation";
import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import { canonicalFile } from "@/domain/sync/canonical-json";
import { sameSyncContent } from "@/domain/sync/content";
import { checkCancelled } from "@/domain/sync/errors";
import type { SyncItem } from "@/domain/sync/item";
import { syncKey } from "@/domain/sync/item";
import { projectSyncItems } from "@/domain/sync/item-checks";
import type { SyncMetadata } from "@/domain/sync/metadata";
import { syncMetadataSchema } from "@/domain/sync/metadata";
import { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { joinWorkspacePath } from "@/storage/files/backend/file-tree-paths";
import { mapWithPauses } from "@/storage/files/map-concurrently";
import type { CreateOperationId } from "@/storage/files/operation-ids";
import { SyncProjectReader } from "@/storage/sync/projects/reader";
import { assertStorableFiles } from "@/storage/sync/projects/storable-files";
import type { SyncProjectValidator } from "@/storage/sync/projects/validation";
import { assertFolderIsFree, planSyncWrite } from "@/storage/sync/projects/write-plan";
import { SYNC_METADATA_FILE } from "@/storage/sync/settings/metadata-store";
import { SyncWriteBlock } from "@/storage/sync/write-block";
import { LegacyWorkspaceImportMarker } from "@/storage/workspace/legacy/import";
import { CONVERSATION_FILE_NAME, DOCUMENT_FILE_NAME } from "@/storage/workspace/legacy/root-files";
import { PROJECTS_ROOT } from "./targets";

export interface NewWorkspace {
  readonly items: readonly SyncItem[];
  /** With its secrets sealed. */
  readonly metadata: SyncMetadata;
  readonly signal: AbortSignal;
}

export interface StagingOptions {
  readonly validator: SyncProjectValidator;
  readonly createOperationId: CreateOperationId;
  now(): string;
}

/** Builds a whole workspace in the staging tree. Nothing reads it before the swap, so no write needs an intent. */
export async function stageWorkspace(
  staging: FileTreeBackend,
  { items, metadata, signal }: NewWorkspace,
  { validator, createOperationId, now }: StagingOptions,
): Promise<void> {
  const writer = new AtomicFileWriter({ backend: staging, createOperationId });
  const write = (path: string, text: string) => writer.stage(path, path, text);
  await staging.ensureDirectory(PROJECTS_ROOT);
  for (const item of projectSyncItems(items)) {
    // Checked before each work, so a cancelled run stops between works and not in the middle of
    // one.
    checkCancelled(signal);
    await validator.validate(item);
    assertStorableFiles(item.files);
    // Planned against null, as there is no earlier version of the work in this tree.
    const { root, writes } = planSyncWrite(item, null);
    // Must come before this work's writes. Two items that plan the same folder fail at the second
    // instead of mixing their files.
    await assertFolderIsFree(staging, root);
    await mapWithPauses(Object.entries(writes), ([path, text]) =>
      write(joinWorkspacePath(root, path), text),
    );
  }
  const reader = new SyncProjectReader(staging, validator, new SyncWriteBlock());
  // Compares with the full list that was passed in, so a work left out on the way here is noticed
  // as well.
  await assertHoldsExactly(reader, items);

  await write(DOCUMENT_FILE_NAME, "");
  await write(CONVERSATION_FILE_NAME, canonicalFile(createEmptyConversation(now())));
  await new LegacyWorkspaceImportMarker(staging).recordCompleted();
  // Parsed before it is written, so invalid metadata fails here, while the data in use is still
  // untouched.
  await write(SYNC_METADATA_FILE, JSON.stringify(parse(syncMetadataSchema, metadata)));
  checkCancelled(signal);
}

/**
 * Requires no issues, as many works as requested and equal content for each. Two items with one
 * key fail: the map holds 1 entry while the list has 2. A missing work is compared as null and
 * fails too.
 */
async function assertHoldsExactly(
  reader: SyncProjectReader,
  items: readonly SyncItem[],
): Promise<void> {
  const { items: listed, issues } = await reader.inventory();
  const staged = new Map(listed.map((item) => [syncKey(item), item]));
  const isComplete =
    issues.length === 0 &&
    staged.size === items.length &&
    items.every((item) => sameSyncContent(item, staged.get(syncKey(item)) ?? null));
  if (!isComplete) {
    throw new QuillmereError("storage", "远端作品不完整或不兼容，请先在来源电脑更新并重新上传。");
  }
}
