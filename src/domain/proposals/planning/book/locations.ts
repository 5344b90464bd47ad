/*
 * Maps a target of a book to its document reference and its title. Stages and characters are found
 * by id and lead through documentId to the manifest's document list, while a section holds its two
 * references itself. The other planners use this lookup for times, titles and removal.
 */
import type { BookDraftSection, BookProjectManifest } from "@/domain/books/manifest";
import type { WorkspaceDocumentReference } from "@/domain/core/workspace-records";
import type { BookTarget } from "@/domain/proposals/book-batch";
import { documentTitle } from "@/domain/proposals/planning/titles";

/** Every target of a short story or script but the root of the draft, which has no file. */
export type BookDocumentTarget = Exclude<BookTarget, { readonly kind: "draft" }>;
export type SectionDocument = Extract<BookTarget, { readonly kind: "draft_section" }>["document"];

export interface BookLocation {
  readonly reference: WorkspaceDocumentReference;
  readonly title: string;
}

/**
 * Accepts the draft root and returns undefined for it; any other target that cannot be found
 * throws.
 */
export function resolveBookTargetFileReference(
  manifest: BookProjectManifest,
  target: BookTarget,
): WorkspaceDocumentReference | undefined {
  return target.kind === "draft" ? undefined : locateBookTarget(manifest, target).reference;
}

/** Finds the file and the title of a target. The failures are written for the agent. */
export function locateBookTarget(
  manifest: BookProjectManifest,
  target: BookDocumentTarget,
): BookLocation {
  const { characterStructure: characters } = manifest;
  const isTarget = ({ id }: { readonly id: string }) => id === target.id;
  // Follows an owner to its document. A missing owner and a missing document end in the same
  // error, since without either there is no file to give.
  const documentOf = (owner: DocumentOwner | undefined, missing: string): BookLocation => {
    const reference = manifest.documents.find(({ id }) => id === owner?.documentId);
    if (!owner || !reference) throw new Error(missing);
    return { reference, title: owner.title };
  };

  switch (target.kind) {
    case "plot_stage":
      return documentOf(manifest.plotStages.find(isTarget), "剧情阶段不存在。");
    case "draft_section": {
      const section = manifest.draft.sections.find(isTarget);
      if (!section) throw new Error("正文小节不存在。");
      return locateSectionDocument(section, target.document);
    }
    // The target's id is not compared, since either format has one such document. The format
    // decides which field names it, and the title is fixed because no item supplies one.
    case "character_overview":
      return characters.format === "text"
        ? documentOf(
            { documentId: characters.documentId, title: "人物设计" },
            "当前人物为文本样式，请使用 kind=character_overview、id=character_design。",
          )
        : documentOf(
            { documentId: characters.overviewDocumentId, title: "人物概览" },
            "当前人物为条目样式，请使用 kind=character 和人物条目 id；概览使用 kind=character_overview、id=character_design。",
          );
    case "character":
      if (characters.format !== "list") throw new Error("人物文本模式没有人物条目。");
      return documentOf(characters.items.find(isTarget), "人物条目不存在。");
  }
}

/**
 * Stages and character items fit this shape as they are, and the overview is given as a literal,
 * so one helper serves them all.
 */
interface DocumentOwner {
  readonly documentId: string;
  readonly title: string;
}

export function locateSectionDocument(
  { title, body, characterState }: BookDraftSection,
  document: SectionDocument,
): BookLocation {
  return document === "body"
    ? { reference: body, title }
    : { reference: characterState, title: characterStateTitle(title) };
}

/**
 * Creating, renaming and locating a section all derive the title here, which keeps the stored
 * title and the displayed one the same.
 */
export function characterStateTitle(sectionTitle: string): string {
  return documentTitle(sectionTitle, "人物状态");
}
