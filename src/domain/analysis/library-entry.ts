import type { CreateCatalogEntryInput } from "@/domain/catalog/inputs";
import { writeMarkdownMetadataFields } from "@/domain/catalog/markdown-header";
import type { CatalogLibrarySnapshot } from "@/domain/catalog/registrations";
import { oneLine } from "@/domain/core/text/one-line";
import type { AnalysisOutput, AnalysisRecord } from "./records";

type AnalysisLibrary = CatalogLibrarySnapshot["materials" | "skills"][number];

/** The libraries that may take a result with this output, in the catalog's order. */
export function eligibleLibraries(
  catalog: CatalogLibrarySnapshot | null,
  { domain, kind }: AnalysisOutput,
): readonly AnalysisLibrary[] {
  if (catalog === null) return [];
  return domain === "skill"
    ? catalog.skills.filter(({ skillKind, isBuiltin }) => skillKind === kind && !isBuiltin)
    : catalog.materials.filter(({ materialKind }) => [kind, "mixed"].includes(materialKind));
}

/**
 * The result as a new entry. Agents choose entries by the name and description in its header.
 *
 * It expects no revision: a new entry overwrites nothing, and typing in a library raises its
 * revision past the one that the catalog shows.
 */
export function libraryEntryFor(
  { profile: { output }, result }: AnalysisRecord,
  libraryId: string,
): CreateCatalogEntryInput {
  const { kind: _, ...place } = output;
  const metadata = { name: oneLine(result.name), description: oneLine(result.description) };
  return {
    ...place,
    libraryId,
    title: result.name,
    // JSON can carry half a character, a file can't.
    content: writeMarkdownMetadataFields(result.content, undefined, metadata).toWellFormed(),
  };
}
