/*
 * Follows small books through export and import and checks that ids, order, links and revisions
 * survive. The round-trip cases feed the manifest and identity of one journey into the next, as
 * two devices taking turns would. Others cover stages that can't be exported, the portable names
 * of documents, ids made for unknown objects, and fields that the local manifest doesn't hold.
 */
import { expect, test } from "vitest";
import type { BookProjectManifest } from "@/domain/books/manifest";
import { parse } from "@/domain/core/schema";
import { smallBook } from "../../../tests/support/works/small-book";
import { exportSyncBook, importSyncBook } from "./book-bridge";
import {
  bookIdentityFromLegacy,
  SYNC_BOOK_IDENTITY,
  syncBookIdentitySchema,
} from "./book-identity";

/**
 * Every stage gets a description, because exportSyncBook refuses a book with an empty one.
 */
function describedBook(): BookProjectManifest {
  const book = smallBook();
  const described = book.plotStages.map((stage) => ({ ...stage, description: "写清结局。" }));
  return { ...book, plotStages: described };
}

/** The same book with a document for its one character. */
function bookWithList(): BookProjectManifest {
  const book = describedBook();
  const [overview] = book.documents;
  // Narrows the type and stops the fixture early if the small book ever loses its documents.
  if (!overview) throw new Error("No documents.");
  // Copies the overview's other fields; the id and path must differ so that it counts as a second
  // document.
  const hero = { ...overview, id: "doc_hero", path: "stages/characters/hero.md" };
  return {
    ...book,
    documents: [...book.documents, hero],
    characterStructure: {
      format: "list",
      overviewDocumentId: overview.id,
      items: [{ id: "character_hero", title: "她", order: 1, documentId: hero.id }],
    },
  };
}

test.each([
  ["one text", describedBook()],
  ["a list", bookWithList()],
])("a book with %s of characters keeps its ids over any number of journeys", (_, book) => {
  // All three variables change at the end of a journey, so the second starts from what the first
  // produced.
  let { manifest: travelling, identity } = exportSyncBook(book);
  let local = book;
  for (const journey of [1, 2]) {
    const arrived = importSyncBook(travelling, identity, local);
    const stored = arrived.files[SYNC_BOOK_IDENTITY] ?? "";
    // Import adds 1 to the local revision, so journey 2 ends at book.revision + 2. Export drops
    // the stages' order and import numbers them again from 1, which is why the expected stages are
    // sorted and renumbered.
    expect(arrived.manifest).toEqual({
      ...book,
      revision: book.revision + journey,
      plotStages: book.plotStages
        .toSorted((a, b) => a.order - b.order)
        .map((stage, at) => ({ ...stage, order: at + 1 })),
    });
    local = arrived.manifest;
    // Read from its file, where the ids are sorted.
    identity = parse(syncBookIdentitySchema, JSON.parse(stored));
    travelling = exportSyncBook(local, identity).manifest;
  }
});

// The second title is one character over the limit of 120 and keeps its description, so it reaches
// the length message and not the one about descriptions.
test.each([
  [{ title: "线索", description: "" }, "“线索”还没有填写说明"],
  [{ title: "线".repeat(121) }, "名称超过 120 字"],
])("a stage that can't travel is named to the author", (change, message) => {
  const book = describedBook();
  // Changes the second stage alone, which shows that the search doesn't stop at the first.
  const plotStages = book.plotStages.map((stage, at) =>
    at === 1 ? { ...stage, ...change } : stage,
  );
  expect(() => exportSyncBook({ ...book, plotStages })).toThrow(message);
});

test("documents travel under the names of what they belong to", () => {
  const { manifest } = exportSyncBook(bookWithList());
  // A book that was never synced travels under its own id.
  expect(manifest.id).toBe("book_small");
  // The overview document takes the fixed character id, and the rest take the ids of their stages
  // or character: doc_hero leaves as character_hero.
  expect(manifest.documents.map(({ id }) => id)).toEqual([
    "character_design",
    "stage_plot",
    "stage_intro",
    "stage_outline",
    "character_hero",
  ]);
  expect(manifest.plotStages.map(({ id }) => id)).toEqual([
    "stage_plot",
    "stage_intro",
    "stage_outline",
  ]);
  expect(manifest.draft.sections[0]?.body.id).toBe("draft-section:section_1:body");
});

test("a book from elsewhere gets the same ids each time, and keeps those that it has", () => {
  const { manifest: travelling } = exportSyncBook(describedBook());
  const first = importSyncBook(travelling);
  // Ids are hashed from the kind and the portable id, with nothing random, so a repeated import is
  // equal in full.
  expect(importSyncBook(travelling)).toEqual(first);
  expect(first.manifest.id).toMatch(/^book_import_[0-9a-f]{24}$/);
  expect(first.manifest.plotStages[0]?.id).toMatch(/^stage_import_[0-9a-f]{24}$/);
  // The book type picks the kind, and with it the prefix of the id.
  expect(importSyncBook({ ...travelling, bookType: "script" }).manifest.id).toMatch(/^script_/);
  // Older versions kept only the book itself beside the manifest.
  expect(bookIdentityFromLegacy(first.manifest, travelling)).toEqual(first.identity);

  const { identity } = exportSyncBook(describedBook());
  const { createdAt, updatedAt } = travelling;
  // The document shares its id with the new stage, as portable documents do.
  const news = { id: "new", title: "线索", path: "stages/new.md", createdAt, updatedAt };
  const grown = {
    ...travelling,
    documents: [...travelling.documents, news],
    plotStages: [
      { id: news.id, title: "线索", description: "写清线索。", enabled: true },
      ...travelling.plotStages,
    ],
  };
  const { manifest } = importSyncBook(grown, identity, describedBook());
  // One portable id, "new", becomes two local ids, because the kind is part of both the prefix and
  // the hash.
  expect(manifest.plotStages[0]).toMatchObject({
    id: expect.stringMatching(/^stage_import_/),
    order: 1,
    documentId: expect.stringMatching(/^doc_import_/),
  });
  // Moved to second place by the new stage, yet it keeps its ids, since the identity matches by id
  // and not by position.
  expect(manifest.plotStages[1]).toMatchObject({ id: "stage_plot", documentId: "doc_plot" });
});

test("what this device has no place for travels on", () => {
  const { manifest: travelling } = exportSyncBook(describedBook());
  const links = { character: ["a"], gimmick: [], plot: [], draft: [], other: [] };
  const operation = {
    operationId: "o",
    requestHash: "0".repeat(64),
    sections: [{ clientSectionId: "c", sectionId: "s" }],
    createdAt: "2026-01-01T00:00:00.000Z",
  };
  // The manifest has no fields for these two, so they can return only through the identity's
  // source.
  const received = {
    ...travelling,
    linkedMaterialIdsByKind: links,
    draftSectionCreationOperations: [operation],
  };
  const { manifest, identity } = importSyncBook(received);
  const sentOn = exportSyncBook(manifest, identity).manifest;
  expect(sentOn).toEqual({ ...received, revision: received.revision + 1 });

  const bindings = {
    revision: 3,
    linkedMaterialIdsByKind: { ...links, character: ["b"] },
    linkedSkillIdsByKind: travelling.linkedSkillIdsByKind,
  };
  // Given bindings win over the links remembered in the identity.
  const rebound = exportSyncBook(manifest, identity, bindings).manifest;
  expect(rebound.linkedMaterialIdsByKind.character).toEqual(["b"]);
  // Repeats an id within one kind, which makes the bindings invalid; export must then throw, not
  // fall back to the remembered links.
  const twice = { ...bindings, linkedMaterialIdsByKind: { ...links, plot: ["a", "a"] } };
  expect(() => exportSyncBook(manifest, identity, twice)).toThrow("本机资源绑定无法完整读取。");
});
