import { hasDamagedBytes, isCutOff } from "@/domain/core/text/damaged-text";
import type { SyncItem } from "./item";
import { type SyncIssue, syncIssue } from "./metadata";

/**
 * The texts of an item that look damaged beside their last synced version. `shortened` are those
 * that the author made shorter.
 */
export function damagedTexts(
  local: SyncItem | null,
  synced: SyncItem | null,
  shortened: ReadonlySet<string> = new Set(),
): readonly string[] {
  if (local === null || synced === null) return [];
  return Object.keys(synced.files).filter((path) => {
    const [text, before = ""] = [local.files[path], synced.files[path]];
    if (text === undefined || text === before) return false;
    if (!path.endsWith(".md") || before.trim() === "" || hasDamagedBytes(before)) return false;
    return hasDamagedBytes(text) || (isCutOff(text, before) && !shortened.has(path));
  });
}

export function damagedTextsIssue(
  key: string,
  local: SyncItem,
  paths: readonly string[],
): SyncIssue {
  const message =
    "本机有文稿变空或不完整，不像是你改的，可能是断电或存储故障造成的。其他设备的文字没有受影响。“采用远端”取回上次同步的文字，“采用本地”保留本机现在的内容。";
  return syncIssue({ key, title: local.title, reason: "conflict", message, paths, local });
}

/** The item with its last synced texts at these paths. */
export function withSyncedTexts(
  local: SyncItem,
  synced: SyncItem,
  paths: readonly string[],
): SyncItem {
  const texts = Object.entries(synced.files).filter(([path]) => paths.includes(path));
  return { ...local, files: { ...local.files, ...Object.fromEntries(texts) } };
}
