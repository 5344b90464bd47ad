/*
 * Checks that a long novel's sync item is consistent before it is accepted. The manifest is parsed
 * first and must match the item, then the index must match the manifest, and last every file that
 * the index refers to must be present. Each failure is a `SyncItemValidationError` naming the
 * paths concerned. The parsed outline of the last index is kept between calls, while the manifest
 * is parsed each time.
 */
import { checkedRecordSteps } from "@/domain/core/lists/record-list";
import { type Schema, safeParse, type ValidationIssue } from "@/domain/core/schema";
import { LONG_WORKSPACE_INDEX_PATH } from "@/domain/novels/files/long-files";
import { type LongProjectManifest, LongProjectManifestSchema } from "@/domain/novels/long-manifest";
import {
  canonicalLongWorkspaceIndexSchema,
  collectLongWorkspaceFileReferences,
} from "@/domain/novels/rules/index-validation";
import { SyncItemValidationError } from "@/domain/sync/errors";
import type { SyncItem } from "@/domain/sync/item";
import { PROJECT_MANIFEST_FILE } from "@/storage/files/layout/project-paths";
import { inSlices } from "@/storage/files/slices";
import { jsonIn } from "@/storage/files/validated-json";
import type { SyncFiles } from "./files";

interface IndexOutline {
  readonly text: string | undefined;
  readonly bookId: string;
  readonly updatedAt: string;
  readonly paths: readonly string[];
}

const BOTH_RECORDS = [PROJECT_MANIFEST_FILE, LONG_WORKSPACE_INDEX_PATH];

export class LongSyncValidator {
  /**
   * Valid for exactly its text. A received index is checked before it is written, when it is written
   * and when it is listed again, and parsing a long novel's takes a third of a second.
   */
  private lastIndex: IndexOutline | null = null;

  async validateLongSyncItem({ id, title, files }: SyncItem): Promise<void> {
    const manifest = await readLongSyncManifest(files);
    if (manifest.id !== id || manifest.title !== title) {
      throw new SyncItemValidationError(
        [PROJECT_MANIFEST_FILE],
        "长篇清单与同步记录的作品身份不一致，请在来源设备重新上传该作品。",
      );
    }
    const { bookId, updatedAt, paths } = await this.readIndex(files);
    if (manifest.id !== bookId) {
      const message = "长篇清单与索引的作品身份不一致，请在来源设备检查该作品。";
      throw new SyncItemValidationError(BOTH_RECORDS, message);
    }
    // Three timestamps must agree: the manifest's own, the one it records for the index, and the
    // index's. A manifest saved at T2 beside an index from T1 is refused, as the two come from
    // different saves.
    if (manifest.updatedAt !== updatedAt || manifest.workspaceIndexFile.updatedAt !== updatedAt) {
      const message = "长篇清单与索引的版本不一致，请在来源设备重新保存并上传该作品。";
      throw new SyncItemValidationError(BOTH_RECORDS, message);
    }
    assertFilesPresent(files, paths);
  }

  private async readIndex(files: SyncFiles): Promise<IndexOutline> {
    const path = LONG_WORKSPACE_INDEX_PATH;
    const text = files[path];
    // Compares the whole text, so any edit to the index causes a new parse. Only one outline is
    // held: validating two novels in turn parses each time. A text that fails to parse is never
    // stored.
    if (this.lastIndex !== null && this.lastIndex.text === text) return this.lastIndex;
    const index = await readLongSyncJson(
      files,
      path,
      canonicalLongWorkspaceIndexSchema,
      "长篇索引",
    );
    const references = [
      ...collectLongWorkspaceFileReferences(index),
      ...(index.writeReceipts ?? []),
    ];
    const paths = references.map((reference) => reference.path);
    this.lastIndex = { text, bookId: index.bookId, updatedAt: index.updatedAt, paths };
    return this.lastIndex;
  }
}

export function readLongSyncManifest(files: SyncFiles): Promise<LongProjectManifest> {
  return readLongSyncJson(files, PROJECT_MANIFEST_FILE, LongProjectManifestSchema, "长篇清单");
}

/**
 * Reports all missing paths at once, without duplicates. `SyncProjectReader` fills the missing
 * `.md` files from this list with empty texts and validates once more, so stopping at the first
 * would make that second attempt fail on the next. An empty text counts as present.
 */
export function assertFilesPresent(files: SyncFiles, paths: readonly string[]): void {
  const missing = paths.filter((path) => files[path] === undefined);
  if (missing.length > 0) throw new SyncItemValidationError([...new Set(missing)]);
}

async function readLongSyncJson<T>(
  files: SyncFiles,
  path: string,
  schema: Schema<T>,
  label: string,
): Promise<T> {
  const text = files[path];
  if (text === undefined) throw new SyncItemValidationError([path]);
  const json = jsonIn(text);
  if (json === undefined) {
    const message = `${label}不是有效 JSON，请在来源设备重新保存并上传该作品。`;
    throw new SyncItemValidationError([path], message);
  }
  const result = safeParse(schema, await inSlices(checkedRecordSteps(schema, json)));
  if (result.success) return result.output;
  // One unknown field among the issues is enough to advise updating the app, even if other issues
  // are present.
  const advice = result.error.issues.some(isUnknownField)
    ? "包含当前手机版本不支持的字段，请更新手机 App 后重试。"
    : "结构或引用关系不兼容，请在来源设备检查并重新保存该作品。";
  throw new SyncItemValidationError([path], `${label}${advice}`);
}

/** A strict object reports a missing field, and a value that is no object, under the same code. */
function isUnknownField({ code, message }: ValidationIssue): boolean {
  // Relies on the wording of the schema library's message; if that changes, unknown fields get the
  // general advice instead.
  return code === "strict_object" && message.includes("Expected never");
}
