/*
 * Checks the catalog registry, the summaries of works and the session, mostly by changing one part
 * of a valid record and comparing the whole list of issues. An issue is compared as text, led by
 * its path where it has one, so a test also fails on an extra issue or on another order. The
 * records come from the small book and the small novel of the test support, and the expected ids
 * and counts depend on those two works.
 */
import { describe, expect, it } from "vitest";
import { parse } from "@/domain/core/schema";
import { issuesOf } from "../../../tests/support/issues";
import { smallBook } from "../../../tests/support/works/small-book";
import { smallNovel, WRITTEN_AT } from "../../../tests/support/works/small-novel";
import { smallNovelManifest } from "../../../tests/support/works/small-novel-manifest";
import {
  createLongBookNavigationSummary,
  longBookNavigationSummarySchema,
} from "./novel-navigation";
import {
  createCatalogProjectSummary,
  createLongProjectSummary,
  longProjectSummarySchema,
  workspaceProjectSummarySchema,
} from "./project-summaries";
import { catalogRegistrySchema } from "./registries";
import { workspaceSessionSchema } from "./session";

/**
 * Used by both groups below. The path has to fit the book, as the refusal of "books/book_small"
 * further down shows.
 */
const book = createCatalogProjectSummary(smallBook(), "catalog-projects/books/book_small");

describe("the registry of short works and libraries", () => {
  const registry = { schemaVersion: 1, updatedAt: WRITTEN_AT, projects: [book] };
  const library = {
    id: "book_small",
    domain: "skill-library",
    projectPath: "skills/a",
    registeredAt: WRITTEN_AT,
  };

  it("opens as it was written before there were libraries", () => {
    // The first form lacks both library fields, and the second has an object where a list belongs.
    // The migration gives both of them revision 0 and an empty list.
    for (const old of [registry, { ...registry, libraryProjects: {} }]) {
      const { libraryRevision, libraryProjects } = parse(catalogRegistrySchema, old);
      expect({ libraryRevision, libraryProjects }).toEqual({
        libraryRevision: 0,
        libraryProjects: [],
      });
    }
    // The migration keeps a revision that is already a number, so -1 reaches the whole-number
    // check and is refused there.
    expect(issuesOf(catalogRegistrySchema, { ...registry, libraryRevision: -1 })).toHaveLength(1);
  });

  it("holds every work and library once", () => {
    // One summary listed twice repeats its id and its path. Each repetition is reported once for
    // the whole list, the id first.
    expect(issuesOf(catalogRegistrySchema, { ...registry, projects: [book, book] })).toEqual([
      "projects: Duplicate project id.",
      "projects: Duplicate project path.",
    ]);
    // The two entries differ in domain, so they are separate registrations that share one path.
    // Both also have the id of the registered book, which is reported at each entry.
    const libraryProjects = [library, { ...library, domain: "skill-group" }];
    expect(issuesOf(catalogRegistrySchema, { ...registry, libraryProjects })).toEqual([
      "libraryProjects: Catalog project paths must be unique.",
      "libraryProjects.0.id: Book and library project ids must be globally unique.",
      "libraryProjects.1.id: Book and library project ids must be globally unique.",
    ]);
    // Now domain and id repeat while the paths "a" and "b" differ. No book has this id, so the
    // repeated registration is the one issue.
    const twice = ["a", "b"].map((projectPath) => ({ ...library, id: "文风", projectPath }));
    expect(issuesOf(catalogRegistrySchema, { ...registry, libraryProjects: twice })).toEqual([
      "libraryProjects: Catalog registrations must be unique.",
    ]);
  });
});

describe("summaries", () => {
  it("count the documents of a book, two for each section", () => {
    // The two sections account for four of the eight documents.
    expect(book).toMatchObject({ documentCount: 8, draftSectionCount: 2, workspaceType: "short" });
    expect(() => createCatalogProjectSummary(smallBook(), "books/book_small")).toThrow(
      "rootPath: Unexpected catalog project path.",
    );
    // The section count is left out of the script's summary, and the issue that remains is about
    // the id: book_small does not fit the type "script".
    const { draftSectionCount: _, ...summary } = book;
    expect(
      issuesOf(workspaceProjectSummarySchema, { ...summary, workspaceType: "script" }),
    ).toEqual(["id: Project id/type mismatch."]);
  });

  const novel = smallNovel();
  const navigation = createLongBookNavigationSummary(novel);

  it("tell a novel's chapters in reading order, and which are written and recorded", () => {
    const cards = novel.plot.chapterCards;
    // The first two cards move to the end, so their order in the list no longer helps. Six
    // chapters are kept, which leaves chapter_7 with a card but no chapter.
    const shuffled = {
      ...novel,
      plot: { ...novel.plot, chapterCards: [...cards.slice(2), ...cards.slice(0, 2)] },
      chapters: novel.chapters.slice(0, 6),
    };
    const { chapterCards, counts } = createLongBookNavigationSummary(shuffled);
    // The comparison function matters: without one, toSorted would compare the numbers as text and
    // put 10 before 2.
    expect(chapterCards.map(({ narrativeOrder }) => narrativeOrder)).toEqual(
      cards.map(({ narrativeOrder }) => narrativeOrder).toSorted((a, b) => a - b),
    );
    expect(chapterCards.find(({ id }) => id === "chapter_7")).toMatchObject({
      bodyStatus: "empty",
      committed: false,
    });
    expect(counts.committedChapters).toBe(4);
  });

  it("of a novel belong to it", () => {
    const rootPath = "catalog-projects/long-books/longbook_small";
    const summary = createLongProjectSummary(smallNovelManifest(), novel, rootPath);
    // Only the outer id changes. The navigation and the root path still name longbook_small, so
    // each of them is reported.
    expect(issuesOf(longProjectSummarySchema, { ...summary, id: "longbook_other" })).toEqual([
      "navigation.bookId: Book id mismatch.",
      "rootPath: Unexpected long project path.",
    ]);
  });

  // Each case replaces parts of a valid navigation summary. The last one also sets the volume
  // count to 0, since otherwise the count would be reported besides the unknown volumes.
  it.each<[changes: object, issues: readonly string[]]>([
    [
      { counts: { ...navigation.counts, committedChapters: 5 } },
      ["counts.committedChapters: Navigation count does not match its entries."],
    ],
    [
      { characterTypes: [] },
      navigation.characters.map((_, i) => `characters.${i}.group: Unknown type.`),
    ],
    [
      { arcs: navigation.arcs.map((arc) => ({ ...arc, id: "arc_1" })) },
      ["Navigation ids must be unique."],
    ],
    [
      { volumes: [], counts: { ...navigation.counts, volumes: 0 } },
      [
        ...navigation.arcs.map((_, i) => `arcs.${i}.volumeId: Unknown volume.`),
        ...navigation.chapterCards.map((_, i) => `chapterCards.${i}.volumeId: Unknown volume.`),
      ],
    ],
  ])("that disagree with themselves are refused (%#)", (changes, issues) => {
    expect(issuesOf(longBookNavigationSummarySchema, { ...navigation, ...changes })).toEqual(
      issues,
    );
  });
});

it("a session names nothing of another work", () => {
  const session = {
    schemaVersion: 1,
    currentProjectId: null,
    currentDocument: null,
    currentConversationProjectId: null,
    updatedAt: WRITTEN_AT,
  };
  const currentDocument = {
    projectId: "book_other",
    workspaceType: "short",
    documentId: "doc_plot",
    documentPath: "stages/plot.md",
    title: "剧情设计",
  };
  // The session has no current project, so a document or a conversation of whatever work
  // contradicts it.
  const strange = { ...session, currentDocument, currentConversationProjectId: "book_small" };
  expect(issuesOf(workspaceSessionSchema, session)).toEqual([]);
  expect(issuesOf(workspaceSessionSchema, strange)).toEqual([
    "currentDocument: Selection project mismatch.",
    "currentConversationProjectId: Conversation project mismatch.",
  ]);
});
