import {
  type CatalogProjectRegistration,
  catalogProjectRegistrationSchema,
} from "@/domain/catalog/registrations";
import { safeParse } from "@/domain/core/schema";

/**
 * Keeps the author's order and appends new works. A work that could not be read keeps its stored
 * entry: a failed read is no deletion.
 */
export function mergeProjectOrder<T extends { readonly id: string }>(
  stored: readonly T[],
  found: readonly T[],
  unreadableIds: ReadonlySet<string> = new Set(),
): readonly T[] {
  const left = new Map(found.map((project) => [project.id, project]));
  const kept = stored.flatMap(
    (project) => take(left, project.id) ?? (unreadableIds.has(project.id) ? project : []),
  );
  return [...kept, ...left.values()];
}

/**
 * The same for libraries and groups, except that a missing one stays registered, and is shown as
 * unavailable, unless another one has taken its folder.
 */
export function mergeLibraryProjectOrder(
  stored: readonly CatalogProjectRegistration[],
  found: readonly CatalogProjectRegistration[],
): readonly CatalogProjectRegistration[] {
  const left = new Map(found.map((library) => [registrationIdentity(library), library]));
  const folders = new Set(found.map(({ projectPath }) => projectPath));
  const kept = stored.flatMap((library) => {
    const now = take(left, registrationIdentity(library));
    return now ?? (folders.has(library.projectPath) ? [] : library);
  });
  return [...kept, ...left.values()];
}

/** The scanned libraries that are valid and whose ids no work has. */
export function acceptedLibraryRegistrations(
  found: readonly CatalogProjectRegistration[],
  works: readonly { readonly id: string }[],
  warnings: string[],
): readonly CatalogProjectRegistration[] {
  const workIds = new Set(works.map(({ id }) => id));
  const complete = found.flatMap((library) => {
    const result = safeParse(catalogProjectRegistrationSchema, library);
    if (result.success) return result.output;
    warnings.push(`技能/素材项目 ${library.projectPath} 的注册信息不完整，已跳过。`);
    return [];
  });
  return complete.filter(({ id, projectPath }) => {
    if (!workIds.has(id)) return true;
    warnings.push(`技能/素材项目 ${projectPath} 的 ID 与已有作品冲突，已跳过注册。`);
    return false;
  });
}

/** Whether works came, went or changed places; a new title is no such change. */
export function projectIdentityChanged(
  stored: readonly { readonly id: string }[],
  now: readonly { readonly id: string }[],
): boolean {
  return sequencesDiffer(stored, now, ({ id }) => id);
}

export function libraryIdentityChanged(
  stored: readonly CatalogProjectRegistration[],
  now: readonly CatalogProjectRegistration[],
): boolean {
  return sequencesDiffer(stored, now, registrationIdentity);
}

/** A library and a group may share an id, so the domain is part of the identity. */
export function registrationIdentity({
  domain,
  id,
}: Pick<CatalogProjectRegistration, "domain" | "id">): string {
  return `${domain}\0${id}`;
}

function sequencesDiffer<T>(a: readonly T[], b: readonly T[], keyOf: (one: T) => string): boolean {
  const keys = a.map(keyOf);
  return a.length !== b.length || b.some((one, i) => keyOf(one) !== keys[i]);
}

function take<T>(left: Map<string, T>, key: string): T | undefined {
  const taken = left.get(key);
  left.delete(key);
  return taken;
}
