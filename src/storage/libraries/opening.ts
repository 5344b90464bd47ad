import * as v from "valibot";
import {
  type CatalogProjectManifest,
  catalogProjectManifestSchema,
} from "@/domain/catalog/manifests";
import type {
  CatalogProjectDiagnostic,
  CatalogProjectRegistration,
} from "@/domain/catalog/registrations";
import { wrapStorageError } from "@/domain/core/app-error";
import { safeParse } from "@/domain/core/schema";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { CATALOG_KIND_DOMAIN, catalogManifestPath } from "@/storage/files/layout/catalog-paths";
import { ParsedFileCache } from "@/storage/files/parsed-file-cache";

/** A library or group whose folder is sound, or why it can't be shown. */
export type OpenedCatalogProject =
  | { readonly manifest: CatalogProjectManifest; readonly diagnostic?: undefined }
  | { readonly manifest?: undefined; readonly diagnostic: CatalogProjectDiagnostic };

/** The result of parsing a manifest. */
type ManifestReading =
  | { readonly manifest: CatalogProjectManifest }
  | { readonly problem: string; readonly claimedId?: string };

export type KnownManifests = ParsedFileCache<ManifestReading>;

export function knownManifests(backend: FileTreeBackend): KnownManifests {
  return new ParsedFileCache(backend, async (path) => manifestIn(await backend.read(path)));
}

/** The same as `openCatalogProject`, with a failure of the device as one more diagnostic. */
export async function openCatalogProjectSafely(
  backend: FileTreeBackend,
  registration: CatalogProjectRegistration,
  anyId = false,
  known = knownManifests(backend),
): Promise<OpenedCatalogProject> {
  try {
    return await openCatalogProject(backend, registration, anyId, known);
  } catch (failure) {
    const { message } = wrapStorageError(failure, "项目文件夹无法读取。");
    return refused(registration, "unavailable", message);
  }
}

/**
 * Reads a project's manifest and checks it against its registration and its folder. An entry whose text
 * is missing fails when it is opened, and keeps nobody from the others.
 */
async function openCatalogProject(
  backend: FileTreeBackend,
  registration: CatalogProjectRegistration,
  anyId: boolean,
  known: KnownManifests,
): Promise<OpenedCatalogProject> {
  const { id, domain, projectPath } = registration;
  const path = catalogManifestPath(projectPath);
  // Only an existing manifest counts as damaged; a failing device throws again here.
  const reading = await known
    .read(path)
    .catch(async () => ((await backend.exists(path)) ? NO_JSON : null));
  if (reading === null) {
    return (await backend.exists(projectPath))
      ? refused(registration, "invalid", "项目缺少 quillmere.json。")
      : refused(registration, "unavailable", "项目文件夹不存在或不可访问。");
  }
  if ("problem" in reading) {
    return refused({ ...registration, id: reading.claimedId ?? id }, "invalid", reading.problem);
  }
  const { manifest } = reading;
  if (!anyId && manifest.id !== id) {
    return refused(registration, "invalid", "注册信息与项目清单不匹配。");
  }
  if (CATALOG_KIND_DOMAIN[manifest.kind] !== domain) {
    return refused(registration, "invalid", "项目类型与所在目录不匹配。");
  }
  return { manifest };
}

const NO_JSON: ManifestReading = { problem: "项目清单不是有效 JSON。" };

function manifestIn(text: string): ManifestReading {
  let stored: unknown;
  try {
    stored = JSON.parse(text);
  } catch {
    return NO_JSON;
  }
  const result = safeParse(catalogProjectManifestSchema, stored);
  if (result.success) return { manifest: result.output };
  const problem = "项目清单未通过结构校验。";
  const claimedId = v.is(v.object({ id: v.string() }), stored) ? stored.id.trim() : "";
  return claimedId === "" ? { problem } : { problem, claimedId: claimedId.slice(0, 2048) };
}

function refused(
  { id: projectId, domain, projectPath }: CatalogProjectRegistration,
  code: CatalogProjectDiagnostic["code"],
  message: string,
): OpenedCatalogProject {
  return { diagnostic: { projectId, domain, projectPath, code, message } };
}
