import { endsDamaged, hasDamagedBytes, isCutOff } from "@/domain/core/text/damaged-text";
import type { SyncItem } from "./item";
import { type SyncIssue, syncIssue } from "./metadata";
import type { SyncTextNotes } from "./ports";

const DAMAGED_TEXTS =
  "本机有文稿丢失、变空或不完整，不像是你改的，可能是断电或存储故障造成的。其他设备的文字没有受影响。“采用远端”取回上次同步的文字，“采用本地”保留本机现在的内容。";

/** Nothing in the app deletes it, so a missing one was lost. */
const AGENTS_FILE = "AGENTS.md";

/**
 * The texts of an item that look damaged beside their last synced version, or did before the author
 * typed into them. Those in `open`, the key's issues of the last sync, stay damaged until the author has
 * answered.
 */
export function damagedTexts(
  local: SyncItem | null,
  synced: SyncItem | null,
  { shortened, typedOver }: SyncTextNotes,
  open: readonly SyncIssue[] = [],
): readonly string[] {
  if (local === null || synced === null) return [];
  const asked = open.flatMap(({ key, token, paths }) => (token === tokenFor(key) ? paths : []));
  return Object.keys(synced.files).filter((path) => {
    const [text, before = ""] = [local.files[path], synced.files[path]];
    if (text === undefined) return path === AGENTS_FILE;
    if (text === before) return false;
    if (!path.endsWith(".md") || before.trim() === "" || hasDamagedBytes(before)) return false;
    if (hasDamagedBytes(text) || asked.includes(path)) return true;
    if (typedOver.get(path)?.some((found) => endsDamaged(found, before))) return true;
    return isCutOff(text, before) && !shortened.has(path);
  });
}

export function damagedTextsIssue(
  key: string,
  local: SyncItem,
  paths: readonly string[],
): SyncIssue {
  return syncIssue({
    key,
    title: local.title,
    token: tokenFor(key),
    reason: "conflict",
    message: DAMAGED_TEXTS,
    paths,
    local,
  });
}

/** By which the next sync knows the stored issue. */
function tokenFor(key: string): string {
  return `damaged-texts:${key}`;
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
