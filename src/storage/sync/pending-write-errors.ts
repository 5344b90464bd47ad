/*
 * Builds the errors shown when a sync write is left unfinished or its record can't be read. The
 * first names the work and carries its root, the step and a short reason; the second has no root,
 * since an unreadable record can't tell which work it concerns. Both take their reason from
 * `failureReason`.
 */
import { toAppError } from "@/domain/core/app-error";
import { isRecord } from "@/domain/core/is-record";
import { textStart } from "@/domain/core/text/cut-text";
import { SyncPendingWriteError } from "@/domain/sync/errors";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { joinWorkspacePath, workspaceBaseName } from "@/storage/files/backend/file-tree-paths";
import { PROJECT_MANIFEST_FILE } from "@/storage/files/layout/project-paths";
import { jsonIn } from "@/storage/files/validated-json";
import { type TextMismatch, WriteVerificationError } from "@/storage/files/write-verification";
import type { SyncFiles } from "./projects/files";

const MISMATCH_TEXTS: Readonly<Record<TextMismatch, string>> = {
  "lone-surrogate": "含未配对的 Unicode 代理字符",
  bom: "含 BOM 字符",
  "carriage-return": "含回车符",
  nul: "含空字符",
  control: "含控制字符",
  truncated: "内容被截断",
  other: "字符不一致",
};

const TITLE_LENGTH = 60;

export async function pendingWriteError(
  backend: FileTreeBackend,
  { root, writes }: { readonly root: string; readonly writes: SyncFiles },
  step: string,
  failure: unknown,
): Promise<SyncPendingWriteError> {
  // A function, so the disk is read only if the manifest among the pending writes gives no title.
  const storedManifest = () =>
    backend.read(joinWorkspacePath(root, PROJECT_MANIFEST_FILE)).catch(() => ""); // the folder's name will do
  const title =
    titleIn(writes[PROJECT_MANIFEST_FILE] ?? "") ??
    titleIn(await storedManifest()) ??
    workspaceBaseName(root);
  return new SyncPendingWriteError(
    `「${title}」上次同步写入未完成：${failureReason(failure)}（${step}）。该作品已暂停编辑，其他作品不受影响；重启应用或再次同步时会自动重试。`,
    root,
  );
}

export function unreadableIntentError(failure: unknown): SyncPendingWriteError {
  return new SyncPendingWriteError(
    `本机有一条无法读取的同步写入记录（${failureReason(failure)}），已暂停同步以保护数据。`,
    null,
  );
}

function failureReason(failure: unknown): string {
  if (failure instanceof WriteVerificationError) {
    return `文件写入后读回不一致（${MISMATCH_TEXTS[failure.mismatch]}）`;
  }
  const { code, message } = toAppError(failure);
  // The reason is placed inside brackets in a longer sentence, so its own closing full stop is
  // dropped.
  if (code !== "unknown") return message.replace(/。$/, "");
  // For an unclassified error only its name is shown, not its message.
  return `写入出错（${failure instanceof Error ? failure.name : "未知错误"}）`;
}

function titleIn(manifestText: string): string | undefined {
  const manifest = jsonIn(manifestText);
  if (!isRecord(manifest) || typeof manifest.title !== "string") return undefined;
  // A title of spaces trims to "", which `||` turns into `undefined`, so the caller's `??` chain
  // moves on to the next source.
  return textStart(manifest.title.trim(), TITLE_LENGTH) || undefined;
}
