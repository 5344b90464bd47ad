/*
 * Plans an edit of a book document, either of its metadata or of its content. Both ways produce a
 * new manifest and a list of changed fields, which one function turns into a single edit operation
 * with a single impact target. Content edits also stamp the time on the documents that the writes
 * touch.
 */
import type { AgentEditChange } from "@/domain/agent/tools/intents";
import type { BookProjectManifest } from "@/domain/books/manifest";
import type { WorkspaceDocumentReference } from "@/domain/core/workspace-records";
import type { BookDocumentWrite } from "@/domain/proposals/book-batch";
import type { BookChange } from "./change";
import {
  type BookDocumentTarget,
  locateBookTarget,
  resolveBookTargetFileReference,
} from "./locations";
import { applyBookMetadata, type BookMetadataEdit } from "./metadata";

export function planBookEdit(
  manifest: BookProjectManifest,
  target: BookDocumentTarget,
  change: AgentEditChange,
  writes: readonly BookDocumentWrite[],
  time: string,
): BookChange {
  return change.mode === "metadata"
    ? edited(applyBookMetadata(manifest, target, change, time), target, writes)
    : planContentEdit(manifest, target, writes, time);
}

export function planContentEdit(
  manifest: BookProjectManifest,
  target: BookDocumentTarget,
  writes: readonly BookDocumentWrite[],
  time: string,
): BookChange {
  // Only times change in the manifest here; the text itself travels in the writes.
  const stamped = withWrittenTimes(manifest, writes, time);
  return edited({ manifest: stamped, changedFields: ["content"] }, target, writes);
}

function withWrittenTimes(
  manifest: BookProjectManifest,
  writes: readonly BookDocumentWrite[],
  updatedAt: string,
): BookProjectManifest {
  // Holds reference objects, not ids, so they must be resolved from the same manifest that is
  // stamped below. The draft root resolves to undefined, which matches no document.
  const written = new Set(
    writes.map(({ target }) => resolveBookTargetFileReference(manifest, target)),
  );
  const stamp = (document: WorkspaceDocumentReference) =>
    written.has(document) ? { ...document, updatedAt } : document;
  // Section documents live outside manifest.documents and need their own pass. Writing only the
  // body renews the times of the body and the section, while characterState keeps its own.
  const sections = manifest.draft.sections.map((section) => {
    const { body, characterState } = section;
    if (!written.has(body) && !written.has(characterState)) return section;
    return { ...section, body: stamp(body), characterState: stamp(characterState), updatedAt };
  });
  return {
    ...manifest,
    documents: manifest.documents.map(stamp),
    draft: { ...manifest.draft, sections },
  };
}

function edited(
  { manifest, changedFields }: BookMetadataEdit,
  target: BookDocumentTarget,
  writes: readonly BookDocumentWrite[],
): BookChange {
  // A section is renamed as a whole, whichever of its documents the agent named.
  const object =
    target.kind === "draft_section" ? { ...target, document: "body" as const } : target;
  // Without a write, the title is read from the manifest after the edit, so a rename shows the new
  // one.
  const title = writes[0]?.title ?? locateBookTarget(manifest, object).title;
  return {
    manifest,
    operations: [{ kind: "edit", target, changedFields }],
    documentWrites: writes,
    impactTargets: [{ target, title, effect: "update" }],
  };
}
