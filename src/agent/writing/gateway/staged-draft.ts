import { bookDocumentBody } from "@/domain/agent/reads/book";
import { renderBookDraftDirectory } from "@/domain/agent/reads/draft-directory";
import { formatWholeDraft } from "@/domain/agent/reads/whole-draft";
import { countWritingContentCharacters } from "@/domain/agent/tools/content-counts";
import type { AgentReadResult } from "@/domain/agent/workspace-port";
import { inOrder } from "@/domain/core/lists/in-order";
import { type BookCandidate, writesTo, writtenText } from "@/domain/proposals/candidate";
import { locateSectionDocument } from "@/domain/proposals/planning/book/locations";
import { unsavedText } from "./unsaved-text";

type SectionDocument = "body" | "character_state";

/** A book's draft with the sections that the run has written, added or deleted. */
export interface StagedDraft {
  readonly candidate: BookCandidate;
  /** One document of every stored section. */
  readStored(document: SectionDocument): Promise<AgentReadResult>;
}

export async function readWholeDraft(
  draft: StagedDraft,
  document: SectionDocument,
): Promise<AgentReadResult> {
  const { structure: manifest, proposals } = draft.candidate;
  const stored = await draft.readStored(document);
  const storedById = new Map(stored.documents?.map((section) => [section.target.id, section]));
  const documents: AgentReadResult[] = [];
  for (const section of inOrder(manifest.draft.sections)) {
    const { id } = section;
    const target = {
      workspaceType: manifest.bookType,
      kind: "draft_section",
      id,
      document,
    } as const;
    const { title } = locateSectionDocument(section, document);
    const text = storedById.get(id);
    const writes = writesTo(target, proposals);
    if (writes === "deleted") continue;
    if (writes.length > 0) {
      documents.push(unsavedText(target, title, writtenText(text?.content ?? null, writes), []));
    } else if (text) documents.push({ ...text, title });
  }
  return { ...stored, content: formatWholeDraft(stored.title, document, documents), documents };
}

export async function renderDraftDirectory(draft: StagedDraft): Promise<string> {
  const { title, sections } = draft.candidate.structure.draft;
  const bodyCounts = await countsBySection(draft, "body");
  const stateCounts = await countsBySection(draft, "character_state");
  const listed = inOrder(sections)
    .filter(({ id }) => bodyCounts.has(id))
    .map((section) => ({
      ...section,
      bodyCharacters: bodyCounts.get(section.id) ?? 0,
      characterStateCharacters: stateCounts.get(section.id) ?? 0,
    }));
  return renderBookDraftDirectory(title, listed);
}

async function countsBySection(draft: StagedDraft, document: SectionDocument) {
  const { documents = [] } = await readWholeDraft(draft, document);
  return new Map(
    documents.map(({ target, content }) => [
      target.id,
      countWritingContentCharacters(bookDocumentBody(target, content)),
    ]),
  );
}
