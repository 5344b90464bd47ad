import type { BookProjectManifest } from "@/domain/books/manifest";
import type { AgentResourceBindings } from "@/domain/catalog/resource-bindings";
import { QuillmereError } from "@/domain/core/app-error";
import { isRecord } from "@/domain/core/is-record";
import { sha256Hex, utf8Encode } from "@/domain/core/sha256";
import { canonicalFile } from "@/domain/sync/canonical-json";
import type { SyncItem } from "@/domain/sync/item";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { joinWorkspacePath } from "@/storage/files/backend/file-tree-paths";
import { TEXTS_COPIED_MARKER } from "@/storage/files/copied-texts";
import {
  PROJECT_AGENT_RESOURCES_FILE,
  PROJECT_MANIFEST_FILE,
  projectRootPath,
} from "@/storage/files/layout/project-paths";
import { importSyncBook } from "@/storage/sync/book-bridge";
import { newBookIdentity, type SyncBookIdentity } from "@/storage/sync/book-identity";
import type { SyncChange } from "@/storage/sync/write-intent";
import type { SyncFiles } from "./files";
import { SYNC_PROJECT_PARENT_BY_KIND } from "./folders";
import type { DamagedProject, LocatedProject } from "./reader";
import { manifestJson } from "./validation";

interface LocalProject {
  /** Where it goes unless it has a folder already. */
  readonly newRoot: string;
  /** What this device stores beside the item's files, or in their place. */
  readonly records: SyncFiles;
}

/**
 * What makes a folder hold a valid item. Only files that differ are written, so that one edited line
 * of a long novel does not cost thousands of writes. Chats are never written: they may grow while the
 * change is stuck, and a new work's first one is begun when it is opened.
 */
export function planSyncWrite(item: SyncItem, current: LocatedProject | null): SyncChange {
  const { newRoot, records } = localProject(item, current);
  const stored = current?.files ?? {};
  const wanted = { ...item.files, ...records };
  return {
    root: current?.root ?? newRoot,
    writes: changedFiles(wanted, stored),
    deletes: Object.keys(stored).filter((path) => item.files[path] === undefined),
    removal: null,
  };
}

/** Brings back the structure of a damaged folder, and its missing texts. Those that are there stay. */
export function planSyncRepair(item: SyncItem, damaged: DamagedProject): SyncChange {
  const { root, files, localId } = damaged;
  const { records } =
    item.kind === "book"
      ? localBook(item, damaged.identity ?? newBookIdentity(localId, manifestJson(item.files)))
      : localProject(item, null);
  const texts = Object.entries(files).filter(([path]) => path.endsWith(".md"));
  const wanted = { ...item.files, ...records, ...Object.fromEntries(texts) };
  // If it is damaged again, its texts are copied again.
  return {
    root,
    writes: changedFiles(wanted, files),
    deletes: [TEXTS_COPIED_MARKER],
    removal: null,
  };
}

/** The manifest comes last: without it, a half-written folder is not taken for a project. */
function changedFiles(wanted: SyncFiles, stored: SyncFiles): SyncFiles {
  const { [PROJECT_MANIFEST_FILE]: manifest, ...others } = wanted;
  const all = { ...others, ...(manifest !== undefined && { [PROJECT_MANIFEST_FILE]: manifest }) };
  return Object.fromEntries(Object.entries(all).filter(([path, text]) => stored[path] !== text));
}

/** Moves the folder into the recovery area, with its conversations. Nothing is deleted. */
export function planSyncRemoval(root: string, key: string, now: string): SyncChange {
  const removal = `device-sync-recovery/${Date.parse(now)}-${shortDigest(key)}`;
  return { root, writes: {}, deletes: [], removal };
}

export async function assertFolderIsFree(backend: FileTreeBackend, root: string): Promise<void> {
  if (await backend.exists(root)) throw new QuillmereError("storage", "同步目标目录已被占用。");
}

function localProject(item: SyncItem, current: LocatedProject | null): LocalProject {
  switch (item.kind) {
    case "book": {
      const { identity, manifest: stored } = current?.book ?? {};
      const { manifest, records } = localBook(item, identity, stored);
      return { newRoot: projectRootPath(manifest.bookType, manifest.id), records };
    }
    case "long-book":
      return { newRoot: projectRootPath("long", item.id), records: {} };
    case "model-config":
      throw new Error("A model is not a project.");
    default: {
      const parent = SYNC_PROJECT_PARENT_BY_KIND[item.kind];
      return {
        newRoot: joinWorkspacePath(parent, `sync_${shortDigest(item.id)}`),
        records: { [PROJECT_MANIFEST_FILE]: nextCatalogManifest(item, current) },
      };
    }
  }
}

function localBook(item: SyncItem, known?: SyncBookIdentity, current?: BookProjectManifest) {
  const { manifest, identity, files } = importSyncBook(manifestJson(item.files), known, current);
  const { linkedMaterialIdsByKind, linkedSkillIdsByKind, updatedAt } = identity.source;
  const bindings: AgentResourceBindings = {
    schemaVersion: 1,
    projectId: manifest.id,
    workspaceType: manifest.bookType,
    revision: manifest.revision,
    updatedAt,
    linkedMaterialIdsByKind,
    linkedSkillIdsByKind,
  };
  const records = { ...files, [PROJECT_AGENT_RESOURCES_FILE]: canonicalFile(bindings) };
  return { manifest, records };
}

/** The revision counts this device's writes, so that an open editor's revision goes stale. */
function nextCatalogManifest(item: SyncItem, current: LocatedProject | null): string {
  const [received, stored] = [manifestJson(item.files), current && manifestJson(current.files)];
  const revision = isRecord(stored) && typeof stored.revision === "number" ? stored.revision : 0;
  return canonicalFile({ ...(isRecord(received) && received), revision: revision + 1 });
}

function shortDigest(text: string): string {
  return sha256Hex(utf8Encode(text)).slice(0, 24);
}
