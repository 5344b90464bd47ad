import { type BookProjectManifest, bookProjectManifestSchema } from "@/domain/books/manifest";
import { catalogProjectManifestSchema } from "@/domain/catalog/manifests";
import { QuillmereError } from "@/domain/core/app-error";
import { isRecord } from "@/domain/core/is-record";
import { areDistinct } from "@/domain/core/lists/distinct";
import { parse, safeParse } from "@/domain/core/schema";
import { projectMatchesWorkspaceType, type WorkspaceType } from "@/domain/core/workspace-records";
import { LongProjectManifestSchema } from "@/domain/novels/long-manifest";
import { canonicalFile } from "@/domain/sync/canonical-json";
import { SyncItemValidationError } from "@/domain/sync/errors";
import type { SyncItem } from "@/domain/sync/item";
import { syncKey } from "@/domain/sync/item";
import { portableBookSchema } from "@/domain/sync/portable-book";
import type { SyncInventory, SyncInventoryIssue, SyncTextNotes } from "@/domain/sync/ports";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { joinWorkspacePath, workspaceBaseName } from "@/storage/files/backend/file-tree-paths";
import {
  PROJECT_AGENT_RESOURCES_FILE,
  PROJECT_MANIFEST_FILE,
} from "@/storage/files/layout/project-paths";
import { ParsedFileCache } from "@/storage/files/parsed-file-cache";
import { pauseAfterMany } from "@/storage/files/slices";
import type { TextNotes } from "@/storage/files/text-notes";
import { exportSyncBook, UnportableBookError } from "@/storage/sync/book-bridge";
import {
  bookIdentityFromLegacy,
  DESKTOP_BOOK_MANIFEST,
  SYNC_BOOK_IDENTITY,
  type SyncBookIdentity,
  syncBookIdentitySchema,
} from "@/storage/sync/book-identity";
import type { SyncWriteBlock } from "@/storage/sync/write-block";
import { SyncFileReader, type SyncFiles } from "./files";
import {
  projectKindOfKey,
  SYNC_PROJECT_KINDS,
  type SyncProjectKind,
  syncProjectRoots,
} from "./folders";
import { readLongSyncManifest } from "./long-validation";
import { manifestJson, type SyncProjectValidator } from "./validation";

export interface ProjectLocation {
  readonly root: string;
  readonly localId: string;
  readonly kind: SyncProjectKind;
  /** Null for a library or group. */
  readonly workspaceType: WorkspaceType | null;
  /** Why its manifest can't be read, if so. */
  readonly damage?: unknown;
}

export interface LocatedProject {
  readonly root: string;
  readonly item: SyncItem;
  /** As they are stored: a book's manifest here is the local one. */
  readonly files: SyncFiles;
  readonly book?: { readonly manifest: BookProjectManifest; readonly identity: SyncBookIdentity };
}

/** What is left of a project that can't be read. */
export interface DamagedProject {
  readonly root: string;
  readonly files: SyncFiles;
  /** Null for a novel, library or group, and for a book that was made here. */
  readonly identity: SyncBookIdentity | null;
  readonly localId: string;
}

/** What else names a project whose own records are damaged. */
export interface OtherRecords {
  /** Of the library or group in this folder. */
  registeredId(root: string): Promise<string | undefined>;
  /** The id that other devices know of a book with this local one. */
  receivedId(localId: string): Promise<string | undefined>;
}

const NO_OTHER_RECORDS: OtherRecords = {
  registeredId: async () => undefined,
  receivedId: async () => undefined,
};

/** Sees the works, libraries and groups of a workspace as sync items. It takes no lock. */
export class SyncProjectReader {
  private readonly files: SyncFileReader;
  private readonly json: ParsedFileCache<unknown>;
  /** Keeps an unchanged project's item identical, so that nothing is compared or hashed again. */
  private readonly projects = new WeakMap<
    SyncFiles,
    { readonly project: LocatedProject; readonly sideFiles: readonly unknown[] }
  >();

  constructor(
    private readonly backend: FileTreeBackend,
    private readonly validator: SyncProjectValidator,
    private readonly block: SyncWriteBlock,
    private readonly otherRecords: OtherRecords = NO_OTHER_RECORDS,
    private readonly textNotes?: TextNotes,
  ) {
    this.files = new SyncFileReader(backend);
    this.json = new ParsedFileCache(backend, async (path) => JSON.parse(await backend.read(path)));
  }

  async inventory(): Promise<SyncInventory> {
    const items: SyncItem[] = [];
    const issues: SyncInventoryIssue[] = [];
    const textNotes = new Map<string, SyncTextNotes>();
    const roots = new Set<string>();
    for (const kind of SYNC_PROJECT_KINDS) {
      for (const root of await syncProjectRoots(this.backend, kind)) {
        roots.add(root);
        try {
          const { item } = await this.read(root, kind);
          items.push(item);
          if (this.textNotes) textNotes.set(syncKey(item), this.textNotes.in(root, item.files));
        } catch (failure) {
          if (await this.hasIdentity(root)) issues.push(await this.issueOf(root, kind, failure));
        }
      }
    }
    this.files.retain(roots);
    if (!areDistinct(items.map((item) => syncKey(item)))) throw duplicateIdentity();
    return { items, issues, ...(this.textNotes && { textNotes }) };
  }

  async read(root: string, kind: SyncProjectKind): Promise<LocatedProject> {
    const files = await this.files.readMobileSyncFiles(root);
    const sideFiles = kind === "book" ? await this.readSideFiles(root) : [];
    const known = this.projects.get(files);
    if (known?.sideFiles.every((json, at) => json === sideFiles[at])) return known.project;
    await pauseAfterMany(files);
    const found = await (kind === "book"
      ? bookOf(root, files, sideFiles)
      : projectOf(root, kind, files));
    const project = { ...found, item: await this.validated(found.item) };
    this.projects.set(files, { project, sideFiles });
    return project;
  }

  /** A text whose file is missing reads as empty, as in the editor. Sync asks before it sends that. */
  private async validated(item: SyncItem): Promise<SyncItem> {
    try {
      return await this.validator.validate(item);
    } catch (failure) {
      const paths = failure instanceof SyncItemValidationError ? failure.paths : [];
      const lost = paths.filter((path) => path.endsWith(".md") && item.files[path] === undefined);
      if (lost.length === 0) throw failure;
      const empty = Object.fromEntries(lost.map((path) => [path, ""]));
      return this.validator.validate({ ...item, files: { ...item.files, ...empty } });
    }
  }

  async readDamaged({ root, kind, localId }: ProjectLocation): Promise<DamagedProject> {
    const files = await this.files.readMobileSyncFiles(root);
    const json = kind === "book" ? await this.readable(root, SYNC_BOOK_IDENTITY) : null;
    const identity = safeParse(syncBookIdentitySchema, json);
    return { root, files, localId, identity: identity.success ? identity.output : null };
  }

  /** Caches the texts that were just written. The caller must still hold the project's lock. */
  async cacheWritten(root: string, texts: SyncFiles): Promise<void> {
    // Otherwise the next listing reads the files; the write has succeeded all the same.
    await this.files.store(root, texts).catch(() => {});
  }

  async keyOf(root: string, kind: SyncProjectKind): Promise<string> {
    const identity = this.identify(root, kind).catch(() => this.fallbackIdentity(root, kind));
    return syncKey({ kind, id: (await identity).id });
  }

  /** Finds an item's folder by the manifests alone, or by what names one whose manifest is damaged. */
  async locate(key: string): Promise<ProjectLocation | null> {
    const kind = projectKindOfKey(key);
    if (kind === undefined) return null;
    const matches: ProjectLocation[] = [];
    for (const root of await syncProjectRoots(this.backend, kind)) {
      try {
        const { id, ...local } = await this.identify(root, kind);
        if (syncKey({ kind, id }) === key) matches.push({ root, kind, ...local });
      } catch (damage) {
        const { id } = await this.fallbackIdentity(root, kind);
        if (syncKey({ kind, id }) !== key) continue;
        const name = workspaceBaseName(root);
        const workspaceType = workTypeOf(kind, name);
        matches.push({ root, kind, localId: workspaceType ? name : id, workspaceType, damage });
      }
    }
    if (matches.length > 1) throw duplicateIdentity();
    return matches[0] ?? null;
  }

  private async identify(root: string, kind: SyncProjectKind) {
    const json = await this.readJson(root, PROJECT_MANIFEST_FILE);
    if (kind === "book") {
      const manifest = parse(bookProjectManifestSchema, json);
      const [identity, desktopManifest] = await this.readIdentityFiles(root);
      const id = readIdentity(manifest, identity, desktopManifest)?.portableId ?? manifest.id;
      return { id, localId: manifest.id, workspaceType: manifest.bookType };
    }
    if (kind === "long-book") {
      const { id } = parse(LongProjectManifestSchema, json);
      return { id, localId: id, workspaceType: "long" as const };
    }
    const { id } = parse(catalogProjectManifestSchema, json);
    return { id, localId: id, workspaceType: null };
  }

  /** A download that is stuck has no manifest yet, and must not hide the status that tells why. */
  private async hasIdentity(root: string): Promise<boolean> {
    if (!this.block.blocks(root)) return true;
    return this.backend.exists(joinWorkspacePath(root, PROJECT_MANIFEST_FILE));
  }

  private async issueOf(
    root: string,
    kind: SyncProjectKind,
    failure: unknown,
  ): Promise<SyncInventoryIssue> {
    const { id, title } = await this.fallbackIdentity(root, kind);
    const message =
      failure instanceof SyncItemValidationError
        ? failure.message
        : "此作品结构不兼容或文件不完整，本次不参与同步。";
    return { key: syncKey({ kind, id }), title, message, isDamaged: isDamage(failure) };
  }

  /** Names a project that cannot be read. Without its key, sync would take it for deleted. */
  private async fallbackIdentity(root: string, kind: SyncProjectKind) {
    const receivedFiles = kind === "book" ? [SYNC_BOOK_IDENTITY, DESKTOP_BOOK_MANIFEST] : [];
    const received = await Promise.all(receivedFiles.map((name) => this.readable(root, name)));
    const portable = received.find(isRecord);
    const manifest = await this.readable(root, PROJECT_MANIFEST_FILE);
    const { portableId, id } = portable ?? (isRecord(manifest) ? manifest : NO_FIELDS);
    const isNameless = received.includes(UNREADABLE) && portable === undefined;
    const found = isNameless
      ? await this.otherRecords.receivedId(workspaceBaseName(root))
      : (portableId ?? id ?? (await this.idOfFolder(root, kind)));
    if (typeof found !== "string" || found === "") {
      throw new QuillmereError("storage", "本机目录无法识别，已停止同步以保护数据。");
    }
    const titled = [manifest, portable?.source, portable].filter(isRecord);
    const title = titled.map((json) => json.title).find((one) => typeof one === "string");
    return { id: found, title: title ?? null };
  }

  /** A work's folder is named by its id, and a library's by its title. */
  private async idOfFolder(root: string, kind: SyncProjectKind): Promise<string | undefined> {
    const name = workspaceBaseName(root);
    return workTypeOf(kind, name) ? name : this.otherRecords.registeredId(root);
  }

  /** What goes into a book's item without being one of its files. */
  private async readSideFiles(root: string): Promise<readonly unknown[]> {
    const identity = await this.readIdentityFiles(root);
    return [...identity, await this.readJson(root, PROJECT_AGENT_RESOURCES_FILE)];
  }

  private readIdentityFiles(root: string): Promise<readonly unknown[]> {
    const names = [SYNC_BOOK_IDENTITY, DESKTOP_BOOK_MANIFEST];
    return Promise.all(names.map((name) => this.readJson(root, name)));
  }

  private readable(root: string, name: string): Promise<unknown> {
    return this.readJson(root, name).catch(() => UNREADABLE);
  }

  /** Null when there is no file. */
  private readJson(root: string, name: string): Promise<unknown> {
    return this.json.read(joinWorkspacePath(root, name));
  }
}

const NO_FIELDS: Readonly<Record<string, unknown>> = {};
const UNREADABLE = Symbol("unreadable");

/** Null for a library or group, and for a folder that is no work's. */
function workTypeOf(kind: SyncProjectKind, folder: string): WorkspaceType | null {
  if (kind !== "book" && kind !== "long-book") return null;
  const types = kind === "book" ? (["short", "script"] as const) : (["long"] as const);
  return types.find((type) => projectMatchesWorkspaceType(folder, type)) ?? null;
}

/** Whether a project that can't be read may be repaired. What the device fails to read may be whole. */
export function isDamage(failure: unknown): boolean {
  return !(failure instanceof QuillmereError || failure instanceof UnportableBookError);
}

export function unreadableProject(cause: unknown): QuillmereError {
  return new QuillmereError("storage", "此作品不可读，已暂停写入。", { cause });
}

function duplicateIdentity(): QuillmereError {
  return new QuillmereError("storage", "本机存在重复的作品身份，请先处理后同步。");
}

async function projectOf(
  root: string,
  kind: SyncProjectKind,
  files: SyncFiles,
): Promise<LocatedProject> {
  const { id, title } =
    kind === "long-book"
      ? await readLongSyncManifest(files)
      : parse(catalogProjectManifestSchema, manifestJson(files));
  return { root, files, item: { kind, id, title, files } };
}

function bookOf(
  root: string,
  files: SyncFiles,
  [identityJson, desktopManifest, bindings]: readonly unknown[],
): LocatedProject {
  const manifest = parse(bookProjectManifestSchema, manifestJson(files));
  const stored = readIdentity(manifest, identityJson, desktopManifest);
  const { manifest: portable, identity } = exportSyncBook(manifest, stored, bindings);
  const item: SyncItem = {
    kind: "book",
    id: portable.id,
    title: portable.title,
    files: { ...files, [PROJECT_MANIFEST_FILE]: canonicalFile(portable) },
  };
  return { root, files, item, book: { manifest, identity } };
}

function readIdentity(
  manifest: BookProjectManifest,
  identityJson: unknown,
  desktopManifest: unknown,
): SyncBookIdentity | null {
  if (identityJson !== null) return parse(syncBookIdentitySchema, identityJson);
  if (desktopManifest === null) return null;
  return bookIdentityFromLegacy(manifest, parse(portableBookSchema, desktopManifest));
}
