/*
 * Installs marketplace packages into the local skill libraries and reads local skills for
 * publishing. An install first looks for the same publication in the registry, then takes one of
 * two ways: a single skill is added to an existing library through that library's own commit,
 * while a library or a group is staged as new folders that the next registry read moves into
 * place. All of this runs under the catalog's lock, and work on one library takes that library's
 * lock inside it. That order has to stay the same everywhere, or two operations could wait for
 * each other.
 */
import type { SkillLibraryManifest } from "@/domain/catalog/manifests";
import type { CatalogLibrarySnapshot } from "@/domain/catalog/registrations";
import {
  installedSource,
  installedVersion,
  type LocalInstallResult,
  type MarketplaceInstallPackage,
  MarketplaceInstallPackageSchema,
} from "@/domain/community/marketplace/install";
import type { MarketplacePublishEntry } from "@/domain/community/marketplace/publish-draft";
import { nextMarketplaceTitle } from "@/domain/community/marketplace/titles";
import { QuillmereError, wrapStorageError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import { joinWorkspacePath } from "@/storage/files/backend/file-tree-paths";
import { mapWithPauses } from "@/storage/files/map-concurrently";
import type { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import type { LibraryFileAccess, OpenLibrary } from "@/storage/libraries/management/file-access";
import { nextManifest } from "@/storage/libraries/manifest";
import { MARKETPLACE_INSTALL_INTENT } from "./intent";
import { type CreateCatalogId, marketplaceProjectPlans, planEntry } from "./plans";
import { type InstallFiles, stageMarketplaceInstall } from "./transaction";

interface MarketplaceRepositoryOptions extends InstallFiles {
  readonly queue: ProjectOperationQueue;
  /**
   * The queue key that serves as the catalog's lock; a library's lock uses its id.
   */
  readonly catalogQueueKey: string;
  readonly libraryFiles: LibraryFileAccess;
  /** Reads the registry, which completes a staged install. */
  catalog(): Promise<CatalogLibrarySnapshot>;
  readonly createId: CreateCatalogId;
  now(): string;
}

/**
 * A library whose manifest could be read and is that of a skill library, so its entries can be
 * used without further checks.
 */
type OpenSkillLibrary = OpenLibrary & { readonly manifest: SkillLibraryManifest };

/** The local skill libraries, as the marketplace installs into them and publishes from them. */
export class FileMarketplaceRepository {
  constructor(private readonly options: MarketplaceRepositoryOptions) {}

  snapshot(): Promise<CatalogLibrarySnapshot> {
    return this.options.catalog();
  }

  /** Opens the library once for all its skills, and refuses when it has changed. */
  readSkills(
    libraryId: string,
    entryIds: readonly string[],
    revision: number,
  ): Promise<readonly MarketplacePublishEntry[]> {
    const { queue, catalogQueueKey } = this.options;
    const read = async (library: OpenSkillLibrary) => {
      // Compared inside the locks, so the entries read below belong to the revision that the
      // caller saw.
      if (library.manifest.revision !== revision) throw skillsChangedError();
      const entries = new Map(library.manifest.entries.map((entry) => [entry.id, entry]));
      return mapWithPauses(entryIds, async (id) => {
        const entry = entries.get(id);
        // An unknown id fails the whole read, so the caller never gets a shorter list than it
        // asked for.
        if (!entry) throw new QuillmereError("storage", "本地技能正文不存在。");
        const content = await this.options.libraryFiles.content(library, entry);
        return { title: entry.title, stageId: entry.stageId, content };
      });
    };
    // The catalog's lock too, since opening a library may replay its pending intent.
    return queue.enqueue(catalogQueueKey, () => this.withLibrary(libraryId, read));
  }

  /** A single skill goes into its target library; a library or a group becomes new ones. */
  async install(
    input: MarketplaceInstallPackage,
    expectedRevision?: number,
  ): Promise<LocalInstallResult> {
    // The schema checks the package here as well, whatever its caller has done.
    const checked = parse(MarketplaceInstallPackageSchema, input);
    const { source, targetLibraryId, createGroup } = checked;
    // A skill needs a target and no group, a library needs neither, and a group needs createGroup
    // without a target. Both comparisons are between booleans, so a missing part and a surplus one
    // are refused alike.
    if (
      (targetLibraryId !== undefined) !== (source.contentType === "skill") ||
      createGroup !== (source.contentType === "group")
    ) {
      throw new QuillmereError("configuration", "安装目标与技能内容类型不匹配。");
    }
    const { queue, catalogQueueKey } = this.options;
    return queue
      .enqueue(catalogQueueKey, async () => {
        // Read inside the lock: two calls for the same package run one after the other, and the
        // second finds what the first installed.
        const snapshot = await this.snapshot();
        const installed = installedVersion(snapshot, source);
        // Makes a repeated install harmless, for instance after an error that came once the data
        // was already committed.
        if (installed) return installed;
        const added = await (targetLibraryId === undefined
          ? this.installProjects(checked, snapshot)
          : this.installEntry(checked, targetLibraryId, expectedRevision));
        return { ...installedSource(source), alreadyInstalled: false, ...added };
      })
      .catch((failure) => {
        throw wrapStorageError(failure, "技能安装失败，请重新打开恢复。");
      });
  }

  private async installProjects(input: MarketplaceInstallPackage, before: CatalogLibrarySnapshot) {
    const { backend, createId, now } = this.options;
    // What remains in ids is libraryIds and, for a group, groupId, which go to the caller as they
    // are.
    const { plans, ...ids } = await marketplaceProjectPlans(
      input,
      before,
      backend,
      now(),
      createId,
    );
    // The id serves only to name the staging folder; no entry is created under it.
    await stageMarketplaceInstall(this.options, createId("entry"), plans);
    // Called for its effect: reading the registry moves the staged folders into place. Without it
    // the install would wait for some later read.
    await this.snapshot();
    // The registries go on without an install that they fail to complete.
    if (await backend.exists(MARKETPLACE_INSTALL_INTENT)) {
      throw new QuillmereError("storage", "技能安装没有完成，请检查存储空间后重试。");
    }
    return { title: input.title, ...ids };
  }

  private installEntry(
    { source, buckets }: MarketplaceInstallPackage,
    libraryId: string,
    expectedRevision: number | undefined,
  ) {
    const { backend, libraryFiles, createId } = this.options;
    // Taking two entries is enough to tell one from several, and none leaves the first undefined.
    const [skill, another] = buckets.flatMap(({ entries }) => entries);
    if (!skill || another) {
      throw new QuillmereError("configuration", "只有单技能可以安装到已有技能库。");
    }
    return this.withLibrary(libraryId, async (library) => {
      const { manifest, root } = library;
      if (manifest.isBuiltin)
        throw new QuillmereError("storage", "内置技能库不可写，请选择其他技能库。");
      libraryFiles.assertMutable(library);
      // An omitted revision equals no number, so a caller that does not state which revision it
      // previewed is refused too.
      if (manifest.revision !== expectedRevision) {
        throw new QuillmereError("storage", "目标技能库已变化，请重新预览安装。");
      }
      const now = this.options.now();
      // The skill keeps its title if no entry of the library has it; the title returned below is
      // the one really used.
      const title = nextMarketplaceTitle(
        skill.title,
        manifest.entries.map((one) => one.title),
      );
      const { entry, file } = planEntry(skill, title, createId("entry"), now);
      // The path comes from a new id, so a file there belongs to something else and must not be
      // overwritten.
      if (await backend.exists(joinWorkspacePath(root, file.path))) {
        throw new QuillmereError("storage", "技能文件已存在，请重试。");
      }
      // The source is stamped on the entry and not on the library, which holds other skills as
      // well.
      const stamped = { ...entry, marketplaceSource: { ...source, installedAt: now } };
      const next = nextManifest(manifest, now, { entries: [...manifest.entries, stamped] });
      // The manifest and the text go in one commit, so that neither is left without the other.
      await libraryFiles.commit(library, { manifest: next, entryFile: file });
      return { title, libraryIds: [libraryId] };
    });
  }

  private withLibrary<T>(
    libraryId: string,
    task: (library: OpenSkillLibrary) => Promise<T>,
  ): Promise<T> {
    const { queue, libraryFiles } = this.options;
    // The library is opened only once its lock is held, so the task works on the manifest as the
    // previous operation left it.
    return queue.enqueue(libraryId, async () =>
      task(await openSkillLibrary(libraryFiles, libraryId)),
    );
  }
}

export function skillsChangedError(): QuillmereError {
  return new QuillmereError("storage", "本地技能已变化，请重新选择发布内容。");
}

async function openSkillLibrary(
  files: LibraryFileAccess,
  libraryId: string,
): Promise<OpenSkillLibrary> {
  // Registrations are read anew for each call, so a library removed since the snapshot is reported
  // as missing.
  const library = await files.openKnown(await files.registrations(), {
    domain: "skill",
    libraryId,
  });
  if (!library) throw new QuillmereError("storage", "目标技能库不存在。");
  // A library that is registered but has no readable manifest gets a different message from one
  // that does not exist.
  if (!("manifest" in library) || library.manifest.kind !== "quillmere.skill-library") {
    throw new QuillmereError("storage", "技能库无法读取。");
  }
  // Repeating the manifest carries its narrowed type into the result.
  return { ...library, manifest: library.manifest };
}
