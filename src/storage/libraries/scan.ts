/*
 * Finds libraries and groups from the folders alone, without the registry. For each domain it
 * makes sure that the parent folder exists, lists its subfolders, opens them, and derives a
 * registration from each manifest it could read. Failures are collected as diagnostics and
 * warnings, so one unreadable folder or parent doesn't keep the others out of the result.
 */
import type { CatalogProjectManifest } from "@/domain/catalog/manifests";
import type {
  CatalogProjectDiagnostic,
  CatalogProjectRegistration,
} from "@/domain/catalog/registrations";
import {
  assertFileTreeEntry,
  type FileTreeBackend,
  type FileTreeEntry,
} from "@/storage/files/backend/file-tree-backend";
import { hasCopiedTexts } from "@/storage/files/copied-texts";
import { CATALOG_KIND_DOMAIN, CATALOG_PROJECT_PARENTS } from "@/storage/files/layout/catalog-paths";
import { withReason } from "@/storage/files/with-reason";
import { type KnownManifests, openCatalogProjectSafely } from "./opening";

export interface ScannedCatalogProject {
  readonly registration: CatalogProjectRegistration;
  readonly manifest: CatalogProjectManifest;
}

export interface CatalogScan {
  /**
   * The same objects as in the projects, in the same order.
   */
  readonly registrations: readonly CatalogProjectRegistration[];
  readonly projects: readonly ScannedCatalogProject[];
  readonly diagnostics: readonly CatalogProjectDiagnostic[];
  /**
   * Also tells of parents that couldn't be created or listed, for which there is no diagnostic.
   */
  readonly warnings: readonly string[];
}

/** Opens every folder that libraries and groups may have. Never fails: what is wrong is in the result. */
export async function scanCatalogProjects(
  backend: FileTreeBackend,
  known: KnownManifests,
): Promise<CatalogScan> {
  const registrations: CatalogProjectRegistration[] = [];
  const projects: ScannedCatalogProject[] = [];
  const diagnostics: CatalogProjectDiagnostic[] = [];
  const warnings: string[] = [];

  for (const domain of Object.values(CATALOG_KIND_DOMAIN)) {
    const parent = CATALOG_PROJECT_PARENTS[domain];
    const folders = await projectFoldersIn(backend, parent, warnings);
    // The folders of one domain are opened at the same time, but the results keep the order of the
    // listing.
    const opened = await Promise.all(
      folders.map(async ({ name, path: projectPath }) => {
        // The real id is known only once the manifest is read, so the folder's name takes its
        // place until then.
        const provisional = { id: name, domain, projectPath, registeredAt: UNKNOWN_TIME };
        const outcome = await openCatalogProjectSafely(backend, provisional, true, known);
        return { ...outcome, projectPath };
      }),
    );
    for (const { manifest, diagnostic, projectPath } of opened) {
      if (manifest) {
        // The registration follows the manifest even if the folder has another name, and the
        // creation time serves as the time of registration.
        const { id, createdAt: registeredAt } = manifest;
        const registration = { id, domain, projectPath, registeredAt };
        registrations.push(registration);
        projects.push({ registration, manifest });
      } else {
        diagnostics.push(diagnostic);
        // A folder with copied texts keeps its diagnostic and is only spared the warning.
        if (await hasCopiedTexts(backend, projectPath)) continue;
        warnings.push(`目录“${projectPath}”无法作为有效的技能/素材项目读取。`);
      }
    }
  }
  return { registrations, projects, diagnostics, warnings };
}

/**
 * Never reaches a registration in the result, which takes its time from the manifest.
 */
const UNKNOWN_TIME = "1970-01-01T00:00:00.000Z";

async function projectFoldersIn(
  backend: FileTreeBackend,
  parent: string,
  warnings: string[],
): Promise<readonly FileTreeEntry[]> {
  try {
    if (!(await backend.exists(parent))) await backend.ensureDirectory(parent);
  } catch (failure) {
    warnings.push(withReason(`无法创建目录“${parent}”`, failure));
    return [];
  }
  try {
    const listed = await backend.list(parent);
    // An empty listing may also mean an unreadable folder, which only the strict listing reports.
    const entries = listed.length > 0 ? listed : await backend.listStrict(parent);
    // Files are dropped without a warning, since only directories get as far as the second check.
    return entries.filter((entry) => entry.kind === "directory" && isIn(parent, entry, warnings));
  } catch (failure) {
    warnings.push(withReason(`无法列出目录“${parent}”`, failure));
    return [];
  }
}

/**
 * Catches the failure for each entry, so a bad one costs only itself. In the caller's catch it
 * would cost the whole listing.
 */
function isIn(parent: string, entry: FileTreeEntry, warnings: string[]): boolean {
  try {
    assertFileTreeEntry(entry, parent);
    return true;
  } catch (failure) {
    warnings.push(withReason(`目录“${parent}”中有无法读取的项目`, failure));
    return false;
  }
}
