/*
 * Builds and checks the ids of catalog projects and entries. An own id is a prefix, an underscore
 * and a token, and `createCatalogStableId` refuses a bad token before it joins them. Ids from
 * elsewhere are accepted in two degrees: `isCatalogInteropId` rules out path characters, and the
 * schema of the same name checks the trimmed length alone.
 */
import * as v from "valibot";
import { trimmedTextSchema } from "@/domain/core/field-schemas";
import { areDistinct } from "@/domain/core/lists/distinct";
import { CANONICAL_ID } from "@/domain/core/workspace-ids";
import type { CatalogProjectDomain } from "./kinds";

/** What the prefix of a catalog id names. */
export const CATALOG_ID_PREFIXES = [
  "materiallib",
  "materialgroup",
  "skilllib",
  "skillgroup",
  "entry",
] as const;

export const CATALOG_PROJECT_PREFIX = {
  "material-library": "materiallib",
  "material-group": "materialgroup",
  "skill-library": "skilllib",
  "skill-group": "skillgroup",
} as const satisfies Record<CatalogProjectDomain, (typeof CATALOG_ID_PREFIXES)[number]>;

/**
 * One leading letter or digit and up to 110 more characters give at most 111. With the longest
 * prefix, "materialgroup_", that makes 125, within the 128 that the id schema allows.
 */
export const TOKEN = /^[a-z0-9][a-z0-9_-]{0,110}$/;
export const INTEROP_ID_MAX_LENGTH = 512;

export function isCatalogStableId(id: string): boolean {
  return CANONICAL_ID.test(id);
}

export function catalogIdHasPrefix(id: string, prefix: string): boolean {
  // The underscore ends the prefix; without it "material" would also match "materiallib_abc".
  return id.startsWith(`${prefix}_`) && isCatalogStableId(id);
}

/** Accepts ids made elsewhere too, as long as they could never act as a path. */
export function isCatalogInteropId(id: string): boolean {
  // The looser branch still refuses outer spaces, slashes, NUL and "..", so "Skill.1" passes and
  // "a..b" doesn't.
  return (
    isCatalogStableId(id) ||
    (id !== "" &&
      id.length <= INTEROP_ID_MAX_LENGTH &&
      id === id.trim() &&
      !/[/\\\0]|\.\./.test(id))
  );
}

export function createCatalogStableId(prefix: string, token: string): string {
  if (!TOKEN.test(token)) throw new Error(`Invalid catalog id token: ${JSON.stringify(token)}`);
  return `${prefix}_${token}`;
}

const catalogIdSchema = v.pipe(
  v.string(),
  v.maxLength(128),
  v.check(isCatalogStableId, "Expected a stable catalog id."),
);

export function prefixedCatalogIdSchema(prefix: string) {
  return v.pipe(
    catalogIdSchema,
    v.check((id) => id.startsWith(`${prefix}_`), `Expected an id with the ${prefix}_ prefix.`),
  );
}

/** Looser than `isCatalogInteropId`: what passes here must never become part of a path. */
export const catalogInteropIdSchema = trimmedTextSchema(1, INTEROP_ID_MAX_LENGTH);

export function uniqueCatalogValues(values: readonly string[]): boolean {
  return areDistinct(values);
}
