/*
 * Defines the record of a planned library change and the checks that it has to pass. The schema
 * looks at the plan alone: its size, its paths and whether they repeat. validatePlan then compares
 * an accepted plan with the manifest as it will be after the change. Commit and recovery both use
 * the two, so a stored plan is held to the same rules as a new one.
 */
import * as v from "valibot";
import { type LibraryProposal, libraryProposalSchema } from "@/domain/catalog/library/proposal";
import { catalogProjectManifestSchema } from "@/domain/catalog/manifests";
import { catalogEntryPathSchema } from "@/domain/catalog/paths";
import { QuillmereError } from "@/domain/core/app-error";
import { textSchema } from "@/domain/core/field-schemas";
import { parse, type RecordOf, rules, safeParse } from "@/domain/core/schema";
import { CATALOG_MANIFEST_FILE } from "@/storage/files/layout/catalog-paths";
import { jsonIn } from "@/storage/files/validated-json";
import { entriesOf, type LibraryManifest, libraryDomain } from "@/storage/libraries/manifest";
import { isLibraryProposalPath, libraryProposalPath } from "@/storage/libraries/proposal-path";

/**
 * Applies to writes and removals separately, so a plan can name up to 16 files.
 */
const MAX_FILES = 8;

/** The whole of one change to a library. Paths are seen from the library's folder. */
export const catalogLibraryIntentSchema = v.pipe(
  v.strictObject({
    schemaVersion: v.literal(1),
    libraryId: textSchema(1, 512),
    writes: v.pipe(
      v.array(v.strictObject({ path: v.string(), content: v.string() })),
      v.minLength(1),
      v.maxLength(MAX_FILES),
    ),
    removals: v.exactOptional(v.pipe(v.array(catalogEntryPathSchema), v.maxLength(MAX_FILES))),
  }),
  rules(({ writes, removals = [] }, report) => {
    // Shared by writes and removals, so a path may occur only once in the whole plan. Writing
    // entries/a.md and also removing it is refused, as is removing it twice.
    const seen = new Set<string>();
    for (const [at, { path }] of writes.entries()) {
      if (seen.has(path) || !isWritablePath(path)) {
        report(["writes", at, "path"], "Invalid library transaction target.");
      }
      seen.add(path);
    }
    for (const [at, path] of removals.entries()) {
      if (seen.has(path)) report(["removals", at], "Duplicate removal target.");
      seen.add(path);
    }
  }),
);
export type CatalogLibraryIntent = RecordOf<typeof catalogLibraryIntentSchema>;
export type LibraryFileWrite = CatalogLibraryIntent["writes"][number];

/** Refuses an intent that doesn't agree with the manifest that the library will have after it. */
export function validatePlan(intent: CatalogLibraryIntent, manifestText: string): void {
  const manifest = parse(catalogProjectManifestSchema, jsonIn(manifestText));
  // A manifest without entries isn't a library's, so it is refused like one with a foreign id.
  if (manifest.id !== intent.libraryId || !("entries" in manifest)) {
    throw new QuillmereError("storage", "资料库事务身份不一致，已停止写入。");
  }
  // This is the state after the change: a new entry passes because the manifest in the same plan
  // already lists it, and a text can be removed once that manifest has dropped it.
  const listed = new Set(entriesOf(manifest).map(({ path }) => path));
  for (const { path, content } of intent.writes) {
    if (path === CATALOG_MANIFEST_FILE || listed.has(path)) continue;
    if (!isLibraryProposalPath(path)) {
      throw new QuillmereError("storage", "资料库事务包含未登记正文，已停止写入。");
    }
    const proposal = safeParse(libraryProposalSchema, jsonIn(content));
    if (!proposal.success || !isProposalAt(path, manifest, proposal.output)) {
      throw new QuillmereError("storage", "资料库提案目标不一致。");
    }
  }
  // Otherwise the manifest would list an entry whose file is gone.
  if (intent.removals?.some((path) => listed.has(path))) {
    throw new QuillmereError("storage", "资料库事务不能删除仍在使用的正文。");
  }
}

/** Whether a proposal belongs to this library and to this path in its folder. */
export function isProposalAt(
  path: string,
  library: LibraryManifest,
  { id, mutation }: LibraryProposal,
): boolean {
  // The path is derived again from the id, so proposal a under the file name of proposal b is
  // refused. One from another library fails on its library id.
  return (
    mutation.libraryId === library.id &&
    mutation.domain === libraryDomain(library) &&
    path === libraryProposalPath(id)
  );
}

/**
 * The schema takes any string as the path of a write, so this check is what limits writes to the
 * manifest, proposals and entry texts. It turns away conversation.json as well as a path that
 * leads out of the folder.
 */
function isWritablePath(path: string): boolean {
  return (
    path === CATALOG_MANIFEST_FILE ||
    isLibraryProposalPath(path) ||
    v.is(catalogEntryPathSchema, path)
  );
}
