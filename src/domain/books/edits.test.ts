/*
 * Exercises the character, plot and draft edits through one helper, which sends each kind of edit
 * to its mutation function and brings the results into one shape. Seeded random sequences check
 * that the manifest stays valid and that document changes are reported exactly. Fixed cases then
 * pin down refusals, order values and untouched parts. The last group plays the part of the
 * storage around a format switch, moving texts between documents to show that none is lost. Books
 * are mostly frozen, so an edit that changed its input in place would throw.
 */
import { describe, expect, it } from "vitest";
import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import { smallBook } from "../../../tests/support/works/small-book";
import {
  applyBookCharacterStructureMutation,
  type BookCharacterStructureMutation,
} from "./character-mutations";
import {
  type BookProjectManifest,
  bookProjectManifestSchema,
  MAX_BOOK_CHARACTER_DOCUMENTS,
} from "./manifest";
import {
  applyBookPlotStructureMutation,
  type BookPlotStructureMutation,
  toBookPlotStructureSnapshot,
} from "./plot-mutations";

const NOW = "2026-02-02T00:00:00.000Z";

type Edit = BookPlotStructureMutation | BookCharacterStructureMutation;

/**
 * Shared by all tests and never reset, so no two edits are offered the same id, even within one
 * book.
 */
let newIds = 0;

/** One edit as an open editor would send it. */
function edited(book: BookProjectManifest, edit: Edit, seen = book.revision, hasText = true) {
  const fresh = ++newIds;
  const documentId = `doc_new-${fresh}`;
  switch (edit.type) {
    case "set-format":
    case "create-item":
    case "update-item":
    case "move-item":
    case "delete-item":
      // With hasText left at true, switching to a list also creates a first item from the text.
      return applyBookCharacterStructureMutation(book, seen, edit, {
        now: NOW,
        createIds: () => ({ itemId: `character_${fresh}`, documentId }),
        sourceTextHasContent: hasText,
      });
    default: {
      // A plot edit reports at most one deleted document, so it is wrapped in an array to match
      // the character edits.
      const { manifest, createdDocument, deletedDocument } = applyBookPlotStructureMutation(
        book,
        seen,
        edit,
        { now: NOW, createIds: () => ({ stageId: `stage_${fresh}`, documentId }) },
      );
      return {
        manifest,
        ...(createdDocument && { createdDocument }),
        deletedDocuments: deletedDocument ? [deletedDocument] : [],
      };
    }
  }
}

/**
 * Each edit is sent with the revision of the manifest before it, so a chain is never stale. An
 * edit that is refused throws and ends the chain.
 */
const after = (book: BookProjectManifest, ...edits: readonly Edit[]) =>
  edits.reduce((current, edit) => edited(current, edit).manifest, book);

function refusalOf(change: () => unknown): string {
  try {
    change();
  } catch (failure) {
    // Other errors are rethrown, so a broken precondition can't pass for a refusal.
    if (failure instanceof QuillmereError) return `${failure.detail.code}: ${failure.message}`;
    throw failure;
  }
  // Returned when nothing was thrown, which makes a comparison with a refusal text fail.
  return "carried out";
}

/** Deeply freezes a record, so that a mutation throws. */
function frozen<T>(value: T): T {
  // An edited book shares unchanged parts with the one before it; those are frozen already and are
  // skipped.
  if (typeof value === "object" && value !== null && !Object.isFrozen(value)) {
    Object.freeze(value);
    Object.values(value).forEach(frozen);
  }
  return value;
}

describe("edits of a book's structure", () => {
  it("keep the book whole, whatever follows on what", () => {
    for (const seed of [1, 2, 3, 4, 5, 6]) {
      // A fixed seed repeats the same choices, so a failing sequence can be run again.
      const random = randomNumbers(seed);
      let book = frozen(smallBook());
      let carriedOut = 0;
      for (let step = 0; step < 250; step += 1) {
        const edit = randomEdit(book, random);
        try {
          const { manifest, createdDocument, deletedDocuments } = edited(book, edit);
          // revisedBook validates but discards the parsed output. Equality here shows that the
          // stored values, such as trimmed titles, are already in the form the schema returns.
          expect(parse(bookProjectManifestSchema, manifest)).toEqual(manifest);
          // Only a switch to the format already in use returns the book itself; any other edit
          // raises the revision by exactly one.
          expect(manifest.revision).toBe(manifest === book ? book.revision : book.revision + 1);
          expect(manifest.plotStages.some(({ enabled }) => enabled)).toBe(true);

          // Every document belongs to the structure, and each added or removed one is reported.
          const ids = manifest.documents.map(({ id }) => id);
          // Sorted, because the two sides list the ids in different orders. An orphaned, missing
          // or repeated document would make them differ.
          expect(ids.toSorted()).toEqual(documentsOfStructure(manifest).toSorted());
          const gone = new Set(deletedDocuments.map(({ id }) => id));
          const kept = book.documents.map(({ id }) => id).filter((id) => !gone.has(id));
          // Order counts here: kept documents hold their sequence and a new one goes to the end.
          expect(ids).toEqual(createdDocument ? [...kept, createdDocument.id] : kept);
          book = frozen(manifest);
          carriedOut += 1;
        } catch (failure) {
          // Refusals are expected, and the book stays as it was before the attempt. Failed
          // expectations are rethrown.
          if (!(failure instanceof QuillmereError)) throw failure;
        }
      }
      // Guards against a run in which nearly all of the 250 attempts are refused and little is
      // tested.
      expect(carriedOut).toBeGreaterThan(50);
    }
  });

  it("of two editors, only the first saves", () => {
    const book = smallBook();
    const { manifest } = edited(book, {
      type: "set-enabled",
      stageId: "stage_outline",
      enabled: true,
    });
    // Both edits would be refused at the current revision too: the stage doesn't exist, and the
    // characters are still one text. The busy message shows that the revision is checked first.
    expect(
      refusalOf(() => edited(manifest, { type: "delete", stageId: "stage_gone" }, book.revision)),
    ).toBe("busy: 剧情结构已在其他操作中更新，请刷新后重试。");
    expect(
      refusalOf(() => edited(manifest, { type: "create-item", title: "" }, book.revision)),
    ).toBe("busy: 人物结构已在其他操作中更新，请刷新后重试。");
  });

  const book = frozen(smallBook());
  const list = frozen(after(book, { type: "set-format", format: "list" }));
  // Leaves stage_plot as the only stage, which can be neither disabled nor deleted.
  const plotOnly = frozen(
    after(
      book,
      { type: "delete", stageId: "stage_intro" },
      { type: "delete", stageId: "stage_outline" },
    ),
  );
  const [item] = list.characterStructure.format === "list" ? list.characterStructure.items : [];
  const itemId = item?.id ?? "";
  const description = "";
  // Repeats one document up to the limit. The schema would reject the duplicates, but the limit
  // check reads only the length and runs before the title check and validation.
  const crowded = frozen({
    ...list,
    documents: Array.from({ length: MAX_BOOK_CHARACTER_DOCUMENTS }).flatMap(() =>
      list.documents.slice(0, 1),
    ),
  });

  // Each row holds a book, an edit and the message expected. Limits are exceeded by one, as with
  // 20001 characters, and moves start at the first or last entry.
  it.each<[BookProjectManifest, Edit, refusal: string]>([
    [stagesOf(book, 32), { type: "create", title: "", description }, "剧情结构最多支持 32 项。"],
    [book, { type: "create", title: " ", description }, "剧情结构名称不能为空，且最多 256 字。"],
    [book, { type: "create", title: " 大纲 ", description }, "剧情结构“大纲”已经存在。"],
    [
      book,
      { type: "create", title: "新", description: "字".repeat(20_001) },
      "剧情结构说明最多 20000 字。",
    ],
    [book, { type: "move", stageId: "stage_gone", direction: "up" }, "该剧情结构已删除或不存在。"],
    [
      book,
      { type: "move", stageId: "stage_plot", direction: "up" },
      "该剧情结构已经位于列表边界。",
    ],
    [
      book,
      { type: "move", stageId: "stage_outline", direction: "down" },
      "该剧情结构已经位于列表边界。",
    ],
    [
      plotOnly,
      { type: "set-enabled", stageId: "stage_plot", enabled: false },
      "至少需要保留一个启用的剧情结构项。",
    ],
    [plotOnly, { type: "delete", stageId: "stage_plot" }, "至少需要保留一个剧情结构项。"],
    [
      after(book, { type: "delete", stageId: "stage_intro" }),
      { type: "delete", stageId: "stage_plot" },
      "请先启用其他剧情结构，再删除当前项。",
    ],
    [book, { type: "create-item", title: "林" }, "人物条目操作仅适用于条目样式。"],
    [list, { type: "create-item", title: " " }, "人物条目名称不能为空，且最多 256 字。"],
    [list, { type: "create-item", title: "人物设定" }, "人物条目“人物设定”已经存在。"],
    [crowded, { type: "create-item", title: "" }, "作品文件数量已达上限，无法新建人物条目。"],
    [list, { type: "delete-item", itemId: "character_gone" }, "人物条目已删除或不存在。"],
    [list, { type: "move-item", itemId, direction: "down" }, "人物条目已经位于列表边界。"],
  ])("refuse what can't be done, in the author's words (%#)", (of, edit, refusal) => {
    expect(refusalOf(() => edited(of, edit))).toBe(`configuration: ${refusal}`);
  });

  it("close gaps in the order and leave everything else as it was", () => {
    const moved = after(book, { type: "move", stageId: "stage_outline", direction: "up" });
    expect(moved.plotStages.map(({ id, order }) => [id, order])).toEqual([
      ["stage_plot", 1],
      ["stage_outline", 2],
      ["stage_intro", 3],
    ]);
    // The small book is at revision 7, so a single edit gives 8.
    expect(toBookPlotStructureSnapshot(moved).revision).toBe(8);
    // toBe asks for the same object, not an equal copy: parts that an edit doesn't concern are
    // carried over.
    expect(moved.draft).toBe(book.draft);
    expect(moved.documents).toBe(book.documents);
  });

  it("rename a plot stage's document and keep its times", () => {
    const edit = {
      type: "update",
      stageId: "stage_plot",
      title: "主线",
      description: " 因果 ",
    } as const;
    const renamed = after(book, edit);
    // Everything but the title must match, updatedAt included. Renaming a character item, by
    // contrast, does set that time.
    expect(renamed.documents[1]).toEqual({ ...book.documents[1], title: "主线" });
    expect(renamed.plotStages[0]).toMatchObject({ title: "主线", description: "因果" });
  });

  it("reorder the draft and touch nothing else", () => {
    // The expected ids are the order the author saw when the drag began; the other list is the
    // order wanted.
    const edit = {
      type: "reorder-draft",
      expectedDocumentIds: ["doc_body-1", "doc_body-2"],
      documentIds: ["doc_body-2", "doc_body-1"],
    } as const;
    const reordered = after(book, edit);
    expect(reordered.draft.sections.map(({ id, order }) => [id, order])).toEqual([
      ["section_2", 1],
      ["section_1", 2],
    ]);
    expect(reordered.plotStages).toBe(book.plotStages);
    // Sent again at the current revision, the drag is still refused, because its expected ids no
    // longer match the order.
    expect(refusalOf(() => edited(reordered, edit))).toBe("busy: 目录顺序已更新，请重新拖动。");
  });
});

describe("switching the characters between a text and a list", () => {
  /** What the storage does with the files around a switch. */
  function switched(book: BookProjectManifest, texts: ReadonlyMap<string, string>) {
    const from = book.characterStructure;
    const format = from.format === "text" ? "list" : "text";
    // The main document keeps its id across a switch: the text becomes the overview, and the
    // overview becomes the text again.
    const mainId = from.format === "text" ? from.documentId : from.overviewDocumentId;
    const text = texts.get(mainId) ?? "";
    const { manifest, createdDocument, deletedDocuments } = edited(
      book,
      { type: "set-format", format },
      book.revision,
      text.trim() !== "",
    );
    const moved = new Map(texts);
    // To a list: the text moves to the new item's document and the overview is left empty.
    if (createdDocument) moved.set(createdDocument.id, text).set(mainId, "");
    // To a text: each deleted item's content is appended to the main document before its own entry
    // goes.
    for (const { id } of deletedDocuments) {
      moved.set(mainId, `${moved.get(mainId)}${moved.get(id)}`);
      moved.delete(id);
    }
    return { manifest, texts: moved };
  }

  it("loses no text", () => {
    const start = smallBook();
    const texts = new Map([["doc_characters", "林深，守塔人。"]]);

    const list = switched(start, texts);
    const { characterStructure, documents } = list.manifest;
    expect(characterStructure).toMatchObject({
      overviewDocumentId: "doc_characters",
      items: [{ title: "人物设定", order: 1 }],
    });
    expect(documents[0]?.title).toBe("概览");
    // A Map keeps the place of a key that is set again, so the emptied overview still comes first.
    expect([...list.texts.values()]).toEqual(["", "林深，守塔人。"]);

    const text = switched(list.manifest, list.texts);
    expect(text.manifest.characterStructure).toEqual(start.characterStructure);
    expect(text.manifest.documents.map(({ title }) => title)).toEqual(
      start.documents.map(({ title }) => title),
    );
    // Nothing is left over from the item's document, and the text is back under its first id.
    expect(text.texts).toEqual(texts);
  });

  it("makes no item from an empty text, and no change if nothing is to switch", () => {
    // White space alone counts as no text, since the helper trims before it decides.
    const { manifest } = switched(smallBook(), new Map([["doc_characters", " \n"]]));
    expect(manifest.characterStructure).toMatchObject({ format: "list", items: [] });
    expect(edited(manifest, { type: "set-format", format: "list" }).manifest).toBe(manifest);
  });
});

function stagesOf(book: BookProjectManifest, count: number): BookProjectManifest {
  // Numbered titles avoid the duplicate check. From three stages to 32 this makes 29 titles,
  // ending in 28.
  const titles = Array.from({ length: count - book.plotStages.length }, (_, i) => `阶段 ${i}`);
  return after(
    book,
    ...titles.map((title) => ({ type: "create", title, description: "" }) as const),
  );
}

function documentsOfStructure({ characterStructure, plotStages }: BookProjectManifest): string[] {
  const characters =
    characterStructure.format === "text"
      ? [characterStructure.documentId]
      : [
          characterStructure.overviewDocumentId,
          ...characterStructure.items.map(({ documentId }) => documentId),
        ];
  return [...characters, ...plotStages.map(({ documentId }) => documentId)];
}

/** Anything an author might try, sensible or not. */
function randomEdit(book: BookProjectManifest, random: () => number): Edit {
  // The index runs from -1 to the last of the others, and -1 finds nothing, which selects the
  // first value. With two values, a number below 0.5 gives the first and the rest give the second.
  const oneOf = <T>(first: T, ...others: readonly T[]): T =>
    others[Math.floor(random() * (others.length + 1)) - 1] ?? first;
  const structure = book.characterStructure;
  // Mixes titles that need trimming, clash by case alone, are already taken, or exceed the 256
  // characters by one.
  const title = oneOf("", " 林深 ", "Ann", "ANN", "大纲", "新", "塔", "x".repeat(257));
  const direction = oneOf("up" as const, "down" as const);
  const stageId = oneOf("stage_gone", ...book.plotStages.map(({ id }) => id));
  const itemId = oneOf(
    "character_gone",
    ...(structure.format === "list" ? structure.items.map(({ id }) => id) : []),
  );
  // Each of the ten kinds is equally likely. All candidates are built before one is picked, so the
  // numbers they draw are used up either way. Switches favour the list, which gives the item edits
  // something to work on.
  return oneOf<Edit>(
    { type: "create", title, description: title },
    { type: "update", stageId, title, description: title },
    { type: "set-enabled", stageId, enabled: random() < 0.5 },
    { type: "move", stageId, direction },
    { type: "delete", stageId },
    { type: "create-item", title },
    { type: "update-item", itemId, title },
    { type: "move-item", itemId, direction },
    { type: "delete-item", itemId },
    { type: "set-format", format: random() < 0.8 ? "list" : "text" },
  );
}

/** The same numbers for the same seed (mulberry32). */
function randomNumbers(seed: number): () => number {
  let state = seed;
  return () => {
    // The bitwise or wraps the sum to 32 bits, and the state carries over to the next call.
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    // The unsigned shift removes the sign, so the result is at least 0 and below 1, as oneOf needs
    // to stay within its values.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}
