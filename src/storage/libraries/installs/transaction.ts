/*
 * Makes the creation of several catalog folders act as one step. Staging writes each folder aside,
 * checks it, and writes the intent last; before that point a crash leaves only unused staged
 * files. Recovery checks all the folders against the intent, moves those that are not yet in
 * place, and returns the intent. The registry passes it to the finishing step after registering
 * the folders, and only then is the intent deleted. Each step before that can be repeated, since a
 * folder already at its target is checked and left there.
 */
import {
  type CatalogProjectManifest,
  catalogProjectManifestSchema,
} from "@/domain/catalog/manifests";
import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import { toHex, utf8Encode } from "@/domain/core/sha256";
import type { Digests } from "@/platform/platform";
import { joinWorkspacePath, workspaceParentPath } from "@/storage/files/backend/file-tree-paths";
import {
  CATALOG_KIND_DOMAIN,
  CATALOG_PROJECT_PARENTS,
  catalogManifestPath,
} from "@/storage/files/layout/catalog-paths";
import { mapWithPauses } from "@/storage/files/map-concurrently";
import { readValidatedJson } from "@/storage/files/validated-json";
import type { LibraryFiles } from "@/storage/libraries/transactions/commit";
import {
  type IntentProject,
  MARKETPLACE_INSTALL_INTENT,
  type MarketplaceInstallIntent,
  marketplaceInstallIntentSchema,
  stagedProjectFolder,
  stagingFolder,
} from "./intent";
import type { ProjectPlan } from "./plans";

export interface InstallFiles extends LibraryFiles {
  readonly digests: Digests;
}

/**
 * Recovery moves and deletes but writes no file, so it can do without the writer.
 */
type ReadFiles = Omit<InstallFiles, "writer">;

/** For the registry, whose lock keeps two recoveries from overlapping. */
export function marketplaceInstalls(files: ReadFiles) {
  return {
    recover: () => recoverMarketplaceInstall(files),
    finish: (intent: MarketplaceInstallIntent | null) => finishMarketplaceInstall(files, intent),
  };
}

/** Writes the folders aside, and then the intent. The next read of the registry moves them in. */
export async function stageMarketplaceInstall(
  files: InstallFiles,
  operationId: string,
  plans: readonly ProjectPlan[],
): Promise<void> {
  const { backend, writer, corruptBackup, digests } = files;
  if (await backend.exists(MARKETPLACE_INSTALL_INTENT)) {
    // Every read of the registries has tried to complete it. The package can be installed anew.
    await corruptBackup.move(MARKETPLACE_INSTALL_INTENT);
  }
  const projects = [];
  // The hashes come from the texts in memory, so the later check compares the disk with what was
  // meant to be written.
  for (const plan of plans) projects.push(await intentProjectOf(plan, digests));
  // Refuses a bad path, id or number of projects before the first file is staged.
  const intent = parse(marketplaceInstallIntentSchema, { schemaVersion: 1, operationId, projects });
  if (await backend.exists(stagingFolder(operationId))) {
    throw failure("技能安装暂存目录已存在，请重试。");
  }
  for (const [index, plan] of plans.entries()) {
    // The plan found this folder free earlier. If it exists now, recovery would take it for a
    // folder already moved, so staging must not go on.
    if (await backend.exists(plan.root)) throw failure("技能安装目标已存在，请重新预览。");
    const folder = stagedProjectFolder(operationId, index);
    await mapWithPauses(plan.files, ({ path, content }) => {
      const staged = joinWorkspacePath(folder, path);
      return writer.stage(staged, staged, content);
    });
    const project = intent.projects[index];
    if (!project) throw failure("技能安装计划不完整。");
    // Reads the files back while the install can still be given up without a trace in the catalog.
    await validateProject(files, folder, project);
  }
  // The staged files have to be durable before the intent is. Otherwise a crash could keep the
  // intent and lose the files it names.
  await backend.flush([stagingFolder(operationId)]);
  await writer.writeJson(MARKETPLACE_INSTALL_INTENT, intent, marketplaceInstallIntentSchema); // commit point
}

/** Moves the staged folders of a committed install into place. It may be repeated after a crash. */
async function recoverMarketplaceInstall(
  files: ReadFiles,
): Promise<MarketplaceInstallIntent | null> {
  const { backend, corruptBackup } = files;
  if (!(await backend.exists(MARKETPLACE_INSTALL_INTENT))) return null;
  try {
    // A record that is not JSON is moved aside, so it cannot fail the next start as well. One that
    // fails a later check stays where it is and is tried again.
    if (await corruptBackup.moveUnlessJson(MARKETPLACE_INSTALL_INTENT)) {
      throw failure("The install's record is damaged.");
    }
    const intent = await readValidatedJson(
      backend,
      MARKETPLACE_INSTALL_INTENT,
      marketplaceInstallIntentSchema,
    );
    // Nothing moves until every folder is known to be sound.
    const staged = [];
    for (const [index, project] of intent.projects.entries()) {
      // An earlier run may have stopped between two moves. If it moved the first of three folders,
      // that one is checked at its target and the other two in staging.
      const isInPlace = await backend.exists(project.root);
      const folder = isInPlace ? project.root : stagedProjectFolder(intent.operationId, index);
      assertMembersPlanned(await validateProject(files, folder, project), intent);
      if (!isInPlace) staged.push({ folder, project });
    }
    // Moves follow the order of the intent, so a group comes into place after the libraries it
    // refers to.
    for (const { folder, project } of staged) {
      await backend.move(folder, project.root);
      await validateProject(files, project.root, project);
    }
    // The intent is still on disk here; it goes once the folders are registered.
    return intent;
  } catch (cause) {
    const message = "上次的技能安装没有完成，其他内容不受影响；可以重新安装该技能。";
    throw new QuillmereError("storage", message, { cause });
  }
}

/** For when the new folders are registered. */
async function finishMarketplaceInstall(
  { backend }: Pick<InstallFiles, "backend">,
  intent: MarketplaceInstallIntent | null,
): Promise<void> {
  // Null means that recovery found nothing to do.
  if (!intent) return;
  // The staging folder goes first, because only the intent knows its name. After a crash between
  // the two deletions, recovery finds every folder in place and this step runs again.
  await backend.delete(stagingFolder(intent.operationId));
  await backend.delete(MARKETPLACE_INSTALL_INTENT);
}

async function intentProjectOf(plan: ProjectPlan, digests: Digests): Promise<IntentProject> {
  const files = await mapWithPauses(plan.files, async ({ path, content }) => ({
    path,
    hash: await hashOf(content, digests),
  }));
  return { root: plan.root, id: plan.id, files };
}

/**
 * Checks one folder, staged or in place, against its part of the intent: first the hash of each
 * file, then the manifest's identity, then that the files and the manifest's entries agree. The
 * folder is where the files are now, while root is where they belong.
 */
async function validateProject(
  { backend, digests }: ReadFiles,
  folder: string,
  { id, root, files }: IntentProject,
): Promise<CatalogProjectManifest> {
  await mapWithPauses(files, async ({ path, hash }) => {
    const text = await backend.read(joinWorkspacePath(folder, path));
    if ((await hashOf(text, digests)) !== hash) throw failure("技能安装文件校验失败，请重试恢复。");
  });
  const manifest = await readValidatedJson(
    backend,
    catalogManifestPath(folder),
    catalogProjectManifestSchema,
  );
  // The parent follows from the manifest's kind, so a group's manifest is refused under the folder
  // of the libraries, and the reverse.
  const parent = CATALOG_PROJECT_PARENTS[CATALOG_KIND_DOMAIN[manifest.kind]];
  if (
    manifest.id !== id ||
    !("marketplaceSource" in manifest) ||
    workspaceParentPath(root) !== parent
  ) {
    throw failure("技能安装清单身份无效，已停止恢复。");
  }
  // A group has no entries, so its manifest has to be its only file.
  const entries = "entries" in manifest ? manifest.entries : [];
  const listed = new Set(files.map(({ path }) => path));
  // The one extra file is the manifest: a library with two entries must have three files. The
  // count finds files that no entry mentions, and the lookup finds entries without a file.
  if (files.length !== entries.length + 1 || !entries.every(({ path }) => listed.has(path))) {
    throw failure("技能安装正文与清单不一致。");
  }
  return manifest;
}

function assertMembersPlanned(manifest: CatalogProjectManifest, intent: MarketplaceInstallIntent) {
  // Libraries have no members and pass.
  if (!("members" in manifest)) return;
  // Only projects of this install under the libraries' parent count, so a group can refer neither
  // to itself nor to a library that was there before.
  const libraryIds = intent.projects
    .filter(({ root }) => workspaceParentPath(root) === CATALOG_PROJECT_PARENTS["skill-library"])
    .map(({ id }) => id);
  if (!Object.values(manifest.members).every((id) => libraryIds.includes(id))) {
    throw failure("技能组安装成员缺失。");
  }
}

async function hashOf(text: string, digests: Digests): Promise<string> {
  // The hash covers the UTF-8 bytes of the text, so a changed line ending changes it too.
  return toHex(await digests.sha256(utf8Encode(text)));
}

function failure(message: string): QuillmereError {
  return new QuillmereError("storage", message);
}
