import {
  type CatalogProjectRegistration,
  catalogProjectRegistrationSchema,
} from "@/domain/catalog/registrations";
import { safeParse } from "@/domain/core/schema";

/** The author's order: works that are still there keep their place, new ones come last. */
export function mergeProjectOrder<T extends { readonly id: string }>(
  stored: readonly { readonly id: string }[],
  found: readonly T[],
): readonly T[] {
  const left = new Map(found.map((project) => [project.id, project]));
  const kept = stored.flatMap(({ id }) => take(left, id) ?? []);
  return [...kept, ...left.values()];
}

/**
 * The same for libraries and groups, except that a missing one stays registered: the author sees
 * that it can't be reached, unless another one has taken its folder.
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

/** Of what the folders hold, what can be registered beside the works. */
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

/** One id may name a library and a group: only both parts together tell them apart. */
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
