/*
 * Gives a library, and one document within it, a validated address, with helpers that compare
 * addresses, flatten one to a string or point it at the overview.
 */
import * as v from "valibot";
import { catalogInteropIdSchema } from "@/domain/catalog/ids";
import { type CatalogDomain, catalogDomainSchema } from "@/domain/catalog/kinds";
import type { RecordOf } from "@/domain/core/schema";

/** One library. */
export interface LibraryAddress {
  readonly domain: CatalogDomain;
  readonly libraryId: string;
}

/** One document of a library: an entry, or with `entryId` null its overview. */
export const librarySelectionSchema = v.strictObject({
  domain: catalogDomainSchema,
  libraryId: catalogInteropIdSchema,
  entryId: v.nullable(catalogInteropIdSchema),
});
export type LibrarySelection = RecordOf<typeof librarySelectionSchema>;

/**
 * Compares by value, so two separately built selections can match. Null and undefined count as the
 * same missing selection, and a missing one never equals a real one.
 */
export function sameLibrarySelection(
  one: LibrarySelection | null | undefined,
  other: LibrarySelection | null | undefined,
): boolean {
  return (
    one?.domain === other?.domain &&
    one?.libraryId === other?.libraryId &&
    one?.entryId === other?.entryId
  );
}

export function libraryDocumentId({
  domain,
  libraryId,
  entryId,
}: LibraryAddress & { readonly entryId?: string | null }): string {
  // A null or absent entry gives, for instance, "skill:lib1:overview".
  return `${domain}:${libraryId}:${entryId ?? "overview"}`;
}

export function libraryOverviewSelection({ domain, libraryId }: LibraryAddress): LibrarySelection {
  return { domain, libraryId, entryId: null };
}
