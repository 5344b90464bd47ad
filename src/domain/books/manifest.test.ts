/*
 * Feeds variations of one valid small book to the manifest schema and compares the issues it
 * reports, each as a path and a message. Every case replaces only the parts it is about, so the
 * issues come from that change.
 */
import { describe, expect, it } from "vitest";
import { issuesOf } from "../../../tests/support/issues";
import { smallBook } from "../../../tests/support/works/small-book";
import { bookProjectManifestSchema } from "./manifest";

const book = smallBook();
const [firstSection, secondSection] = book.draft.sections;
const [firstDocument] = book.documents;
/**
 * Takes unknown values, so that deliberately broken sections can be put in.
 */
const draftOf = (...sections: readonly unknown[]) => ({ ...book.draft, sections });

/**
 * Ids and order values are distinct by construction, which leaves titles and document ids as the
 * only possible clashes.
 */
function characterList(overview: string, ...items: readonly [title: string, document: string][]) {
  return {
    format: "list",
    overviewDocumentId: overview,
    items: items.map(([title, documentId], i) => ({
      id: `character_${i}`,
      title,
      order: i + 1,
      documentId,
    })),
  };
}

describe("a book's manifest", () => {
  it("may hold more plot stages than the author can create, and titles that differ by case", () => {
    // Each copy gets its own id and path, as two documents may share neither.
    const documents = Array.from({ length: 40 }, (_, i) => ({
      ...firstDocument,
      id: `doc_${i}`,
      path: `stages/${i}.md`,
    }));
    // Forty stages exceed the author's limit of 32 but not the schema's 128. The two titles
    // alternate, so each also occurs twenty times: stage titles aren't compared at all.
    const plotStages = documents.map(({ id }, i) => ({
      ...book.plotStages[0],
      id: `stage_${i}`,
      title: i % 2 ? "Outline" : "outline",
      order: i + 1,
      documentId: id,
    }));
    // The book's own documents stay in, because the characters still refer to one of them.
    const large = { ...book, plotStages, documents: [...book.documents, ...documents] };
    expect(issuesOf(bookProjectManifestSchema, large)).toEqual([]);
  });

  // The issues must match in full and in order. A message may cover more than it names: “Duplicate
  // section id.” is also reported for equal order values.
  it.each<[fault: string, changes: object, issues: readonly string[]]>([
    ["an id of the other type", { bookType: "script" }, ["id: Book id must match its book type."]],
    [
      "a section whose two texts are one file",
      { draft: draftOf({ ...firstSection, characterState: firstSection?.body }) },
      [
        "draft.sections.0.characterState.id: Duplicate id.",
        "draft.sections.0.characterState.path: Draft body and character state must use different files.",
        // Position 5: after the four documents of the structure and the section's body.
        "documents.5.id: Duplicate id.",
        "documents.5.path: Two editable documents cannot reference the same file.",
      ],
    ],
    [
      "a plot stage that points into the draft",
      { plotStages: [{ ...book.plotStages[0], documentId: "doc_body-1" }] },
      ["documents: Missing document: doc_body-1"],
    ],
    [
      "two sections in one place",
      { draft: draftOf(firstSection, { ...secondSection, order: 1 }) },
      ["draft.sections: Duplicate section id."],
    ],
    [
      "characters whose names differ by case alone",
      {
        characterStructure: characterList(
          "doc_characters",
          ["Ann", "doc_plot"],
          ["ANN", "doc_intro"],
        ),
      },
      [
        "characterStructure.items: Character items require unique ids, documents, and order values.",
      ],
    ],
    [
      "a character who lives in the overview",
      { characterStructure: characterList("doc_characters", ["Ann", "doc_characters"]) },
      [
        "characterStructure.items: Character items require unique ids, documents, and order values.",
      ],
    ],
  ])("refuses %s", (_, changes, issues) => {
    expect(issuesOf(bookProjectManifestSchema, { ...book, ...changes })).toEqual(issues);
  });

  it("keeps 1 to 100 draft sections", () => {
    // Everything that must be unique differs between the sections, so only their number can cause
    // an issue.
    const sections = Array.from({ length: 101 }, (_, i) => ({
      ...firstSection,
      id: `section_${i}`,
      order: i + 1,
      body: { ...firstSection?.body, id: `doc_b${i}`, path: `b/${i}.md` },
      characterState: { ...firstSection?.characterState, id: `doc_s${i}`, path: `s/${i}.md` },
    }));
    // Tries both limits and the counts just outside them, and keeps those that raise no issue.
    const kept = [0, 1, 100, 101].filter((count) => {
      const draft = draftOf(...sections.slice(0, count));
      return issuesOf(bookProjectManifestSchema, { ...book, draft }).length === 0;
    });
    expect(kept).toEqual([1, 100]);
  });
});
