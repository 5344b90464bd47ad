/*
 * Changes the plot and character structure of a stored story and checks that manifest and
 * documents still agree. Faults are injected in several ways: through the shared fault runner, by
 * failing a chosen step, and by carrying a step out and then reporting it as failed. After each of
 * them the author's text must still be reachable from the tree. The revision numbers matter
 * throughout: a new story is at 0, each change must name the current number, and a successful
 * change raises it by one. The last tests fix the exact text of a converted character list and the
 * limits of the writing context.
 */
import { describe, expect, test } from "vitest";
import { bookFileReferences } from "@/domain/books/manifest";
import type { BookPlotStructureMutation } from "@/domain/books/plot-mutations";
import { projectBookWorkspaceTree } from "@/domain/books/tree";
import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import { memoryPlatform } from "@/platform/memory/platform";
import type { DeviceFiles, Platform } from "@/platform/platform";
import { faultyFiles, testEveryFault } from "../../../tests/support/disk/faults";
import { booksOn, newStory, seedOf } from "../../../tests/support/storage/books";
import { textsIn } from "../../../tests/support/storage/files";

/**
 * Type and id as a pair, spread into the repository calls as their first two arguments.
 */
const WORK = ["short", "book_rain"] as const;
const ROOT = "catalog-projects/books/book_rain";

function createStory(device: Platform): Promise<void> {
  return booksOn(device).books.create(seedOf(newStory()));
}

async function openedStory() {
  const device = memoryPlatform();
  await device.claimWorkspace();
  await createStory(device);
  return booksOn(device);
}

/** The manifest, once every document that it names has been found. */
async function wholeStory(device: Platform) {
  const { books, backend } = booksOn(device);
  const manifest = await books.loadManifest(...WORK);
  for (const { path } of bookFileReferences(manifest)) await backend.read(`${ROOT}/${path}`);
  return manifest;
}

describe("a change of the plot is made whole or not at all", () => {
  const before = newStory().manifest.plotStages;
  const titles = before.map(({ title }) => title);
  const stageId = before[0]?.id ?? "";
  // Pairs a change with the stage titles expected after it. The update and the deletion both aim
  // at the first stage, so one replaces the first title and the other drops it.
  const changes: readonly (readonly [BookPlotStructureMutation, readonly string[]])[] = [
    [{ type: "create", title: "反转", description: "" }, [...titles, "反转"]],
    [{ type: "update", stageId, title: "时代", description: "" }, titles.with(0, "时代")],
    [{ type: "delete", stageId }, titles.slice(1)],
  ];
  for (const [change, changed] of changes) {
    testEveryFault(change.type, {
      before: createStory,
      run: (device) => booksOn(device).books.mutatePlotStructure(...WORK, 0, change),
      async after(device, confirmed) {
        const { plotStages } = await wholeStory(device);
        const found = plotStages.map(({ title }) => title);
        // An unconfirmed change may show the old titles or the new ones, and nothing in between.
        // That the named documents exist was already checked by wholeStory.
        expect(confirmed ? [changed] : [titles, changed]).toContainEqual(found);
      },
    });
  }
});

test("a new stage has an empty document of its own, and a deleted one leaves none", async () => {
  const { books, backend } = await openedStory();
  const create = { type: "create", title: "反转", description: "" } as const;
  const { plotStages } = await books.mutatePlotStructure(...WORK, 0, create);
  const stageId = plotStages.at(-1)?.id ?? "";
  // The new stage's id is made from an operation id, and the same id names its file.
  expect(stageId).toMatch(/^stage_operation_[a-z0-9_]+$/);
  expect(await backend.read(`${ROOT}/stages/${stageId}.md`)).toBe("");

  // The creation raised the revision to 1, so the deletion has to expect 1.
  await books.mutatePlotStructure(...WORK, 1, { type: "delete", stageId });
  expect(await backend.exists(`${ROOT}/stages/${stageId}.md`)).toBe(false);
});

test("a change of what the author no longer sees writes nothing", async () => {
  const { books, backend } = await openedStory();
  await books.mutatePlotStructure(...WORK, 0, { type: "create", title: "反转", description: "" });
  // Taken after the change that raised the revision to 1, so the comparison at the end covers the
  // three refusals and the accepted call below.
  const written = await textsIn(backend);

  const stale = { type: "create", title: "余波", description: "" } as const;
  await expect(books.mutatePlotStructure(...WORK, 0, stale)).rejects.toThrow(
    "剧情结构已在其他操作中更新，请刷新后重试。",
  );
  // The story is already in the "text" format, so the first round shows that a stale revision is
  // refused even where the format would stay the same.
  for (const format of ["text", "list"] as const) {
    const change = books.mutateCharacterStructure(...WORK, 0, { type: "set-format", format });
    await expect(change).rejects.toThrow("人物结构已在其他操作中更新，请刷新后重试。");
  }
  // The revision is right this time and the format is the present one: the call succeeds and still
  // writes nothing.
  await books.mutateCharacterStructure(...WORK, 1, { type: "set-format", format: "text" });
  expect(await textsIn(backend)).toEqual(written);
});

const TEXT = "# 林雨\n怕水。\n";

async function writeCharacters(device: Platform): Promise<void> {
  await createStory(device);
  // Written past the repository, so the manifest stays at revision 0 and the tests can start
  // counting there.
  await booksOn(device).backend.write(`${ROOT}/stages/character-design.md`, TEXT);
}

function toFormat(device: Platform, revision: number, format: "text" | "list") {
  const change = { type: "set-format", format } as const;
  return booksOn(device).books.mutateCharacterStructure(...WORK, revision, change);
}

/** All that the author can open from the drawer, by its label there. */
async function shownTexts(device: Platform) {
  const { books } = booksOn(device);
  const shown: [string, string][] = [];
  // Walks the tree depth first and reads one document at a time, through the repository, so a
  // document that the manifest doesn't name would fail here.
  const look = async ({ label, document, children }: WorkspaceTreeNode) => {
    if (document) shown.push([label, (await books.readDocument(document)).content]);
    for (const child of children) await look(child);
  };
  await look(projectBookWorkspaceTree(await wholeStory(device)));
  // Keyed by label: if two nodes had the same label, only the later text would remain.
  return new Map(shown);
}

describe("the author's character text is in sight, whatever breaks", () => {
  testEveryFault("while it becomes a list", {
    before: writeCharacters,
    run: (device) => toFormat(device, 0, "list"),
    async after(device, confirmed) {
      const texts = await shownTexts(device);
      // Whether the change took place or not, one document must hold the text in full, down to its
      // last line break.
      expect([...texts.values()]).toContain(TEXT);
      // In the list the former text becomes a single character called 人物设定, and the overview
      // starts out empty.
      if (confirmed) expect([texts.get("概览"), texts.get("人物设定")]).toEqual(["", TEXT]);
    },
  });

  testEveryFault("while the list becomes a text again", {
    async before(device) {
      await writeCharacters(device);
      await toFormat(device, 0, "list");
    },
    run: (device) => toFormat(device, 1, "text"),
    async after(device, confirmed) {
      const texts = await shownTexts(device);
      // Compared in trimmed form and as a part of the whole, since the way back adds headings and
      // strips the outer line breaks.
      expect([...texts.values()].join()).toContain(TEXT.trim());
      // The overview is empty and leaves no heading behind, so the text begins with the
      // character's title, followed by a blank line and the trimmed text.
      if (confirmed) expect(texts.get("人物")).toBe(`# 人物设定\n\n${TEXT.trim()}`);
    },
  });
});

describe.each([
  { format: "list", revision: 0 },
  { format: "text", revision: 1 },
] as const)("on the way to a $format", ({ format, revision }) => {
  /** Converts the characters while each step in turn fails. */
  async function withEachFailure(
    failing: (files: DeviceFiles, step: number) => DeviceFiles,
    after: (device: Platform, isDone: boolean, before: object) => Promise<void>,
  ) {
    // One fresh device per round, with the fault at steps 1 to 6. In a round whose step is never
    // reached, the conversion simply succeeds.
    for (let step = 1; step <= 6; step += 1) {
      const device = memoryPlatform();
      await device.claimWorkspace();
      await writeCharacters(device);
      // The way back needs a list first. It is made on the sound device, which is why that
      // conversion expects revision 1.
      if (format === "text") await toFormat(device, 0, "list");
      const before = await textsIn(booksOn(device).backend);
      const files = failing(device.files, step);
      // Turns the outcome into a flag; which error was raised doesn't matter to these tests.
      const isDone = await toFormat({ ...device, files }, revision, format).then(
        () => true,
        () => false,
      );
      // Gets the device without the faulty wrapper, so the checks see what is really stored.
      await after(device, isDone, before);
    }
  }

  test("a failure leaves every file as it was", () =>
    withEachFailure(
      (files, step) => faultyFiles(files, { way: "fails half-way", step }),
      async (device, isDone, before) => {
        // A failed conversion has to be undone completely: new files are gone, changed ones have
        // their former text, and the manifest is the old one.
        if (!isDone) expect(await textsIn(booksOn(device).backend)).toEqual(before);
      },
    ));

  test("no text is lost when a step is made and yet reported as failed", () =>
    withEachFailure(misreportingFiles, async (device) => {
      // The old state can't be demanded here, because the step reported as failed may have been
      // the manifest write itself. What must hold is that the text can still be found.
      expect([...(await shownTexts(device)).values()].join()).toContain(TEXT.trim());
    }));
});

/**
 * Lets the chosen change happen and then throws, so the caller sees a failure although storage has
 * changed. Other steps report truthfully, which lets an undo that follows do its work.
 */
function misreportingFiles(files: DeviceFiles, step: number): DeviceFiles {
  const device = faultyFiles(files);
  const report = async (change: Promise<void>) => {
    // The change has already begun when its promise arrives here. The count is read before
    // waiting, as several deletes may run together and later ones would raise it.
    const made = device.steps.length;
    await change;
    if (made === step) throw new Error("The device failed.");
  };
  // The three methods that change files are wrapped; the others come from the recorder as they
  // are.
  return {
    ...device,
    writeText: (file, text) => report(device.writeText(file, text)),
    move: (from, to) => report(device.move(from, to)),
    delete: (path) => report(device.delete(path)),
  };
}

test("a list becomes one text: the overview, then each character in the author's order", async () => {
  const { books, backend } = await openedStory();
  await books.mutateCharacterStructure(...WORK, 0, { type: "set-format", format: "list" });
  // The switch to a list used up revision 0, so the three creations expect 1, 2 and 3, the move
  // after them 4, and the switch back 5.
  for (const [revision, title] of ["林雨", "陈默", "老周"].entries()) {
    await books.mutateCharacterStructure(...WORK, revision + 1, { type: "create-item", title });
  }
  const { structure } = await books.loadCharacterStructure(...WORK);
  // Items exist in the list format only, so the check narrows the type; an empty array would then
  // trip the guard below.
  const [lin, chen, zhou] = structure.format === "list" ? structure.items : [];
  if (!lin || !chen || !zhou) throw new Error("Three characters were created.");
  // Moves the second character one place down, giving 林雨, 老周, 陈默. The joined text must follow this
  // order and not that of creation.
  const last = { type: "move-item", itemId: chen.id, direction: "down" } as const;
  await books.mutateCharacterStructure(...WORK, 4, last);
  // The texts differ in their outer line breaks on purpose, and the third character is left
  // without one.
  await backend.write(`${ROOT}/stages/character-design.md`, "三个人。\n");
  await backend.write(`${ROOT}/stages/characters/${lin.id}.md`, "\n怕水。\n");
  await backend.write(`${ROOT}/stages/characters/${chen.id}.md`, "只在夜里出门。");

  await books.mutateCharacterStructure(...WORK, 5, { type: "set-format", format: "text" });
  // Outer line breaks are trimmed and the parts joined by one blank line. 老周 has no text but keeps
  // the heading, so no character vanishes from the result.
  expect(await backend.read(`${ROOT}/stages/character-design.md`)).toBe(
    "# 概览\n\n三个人。\n\n# 林雨\n\n怕水。\n\n# 老周\n\n# 陈默\n\n只在夜里出门。",
  );
  // The characters' own files must be gone once their text is in the single document.
  expect(await backend.list(`${ROOT}/stages/characters`)).toEqual([]);
});

test("the writing context has a default, and a limit that counts characters", async () => {
  const { books, backend } = await openedStory();
  const path = `${ROOT}/AGENTS.md`;
  // The file that a new story comes with serves as the expected default. After it is deleted,
  // loading has to return the same text and also write it back.
  const builtin = await backend.read(path);
  await backend.delete(path);
  const context = { projectId: "book_rain", workspaceType: "short", truncated: false };
  expect(await books.loadWritingContext(...WORK)).toEqual({ ...context, content: builtin });
  expect(await backend.read(path)).toBe(builtin);

  const longest = "𠮷".repeat(10_000); // two units each, but one character
  expect(await books.saveWritingContext(...WORK, longest)).toEqual({
    ...context,
    content: longest,
  });
  // One more character makes 10,001, and the save is refused instead of being cut.
  await expect(books.saveWritingContext(...WORK, `${longest}。`)).rejects.toThrow(
    "短篇上下文最多支持 10000 个字符。",
  );
  // Goes past the repository to store what a save would refuse. Loading then keeps the first
  // 10,000 characters and sets truncated; a cut by units would keep 5,000 of them.
  await backend.write(path, `${longest}。`);
  const cut = { ...context, content: longest, truncated: true };
  expect(await books.loadWritingContext(...WORK)).toEqual(cut);
});
