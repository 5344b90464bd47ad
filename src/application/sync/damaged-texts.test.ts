/*
 * Checks that a text whose file was damaged while the app was closed is held back from the
 * storage, and that shortening done by the author in the app is not mistaken for such damage. Two
 * apps first share one work; a file is then overwritten behind the app's back and the app
 * restarted, so the damage is met on loading. Syncs on the first app show whether a question is
 * raised, and the file on the second shows what got through. Restarting yields a new app object,
 * which has to replace the old one in each test.
 */
import { describe, expect, test } from "vitest";
import { required } from "../../../tests/support/required";
import { type SyncApp, startSyncApps } from "../../../tests/support/sync/apps";

/**
 * One repeat is 13 characters, 6 for the first line and 7 for the second, so the text has 260.
 * Half of it is 130, exactly ten repeats, and ends after a line break like a finished text.
 */
const TEXT = "他推开门。\n外面在下雪。\n".repeat(20);

/**
 * The zero bytes keep the text's length in characters, not its size in UTF-8. The last damage
 * keeps two repeats and 他推开门, then puts a replacement character where 。 stood.
 */
const DAMAGE: Record<string, (text: string) => string> = {
  emptied: () => "",
  "filled with zero bytes": (text) => "\0".repeat(text.length),
  "cut in half": (text) => text.slice(0, text.length / 2),
  "cut within a character": (text) => `${text.slice(0, 30)}\ufffd`,
};

/** Both apps hold the text. */
async function startWriters(kind: "short" | "long") {
  const { a, b } = await startSyncApps();
  await a.write(kind, "雪夜", TEXT);
  await a.sync();
  await b.sync();
  return { a, b };
}

/** Where the text that `a` has open lies in an app's files. */
function fileIn(app: SyncApp, a: SyncApp): string {
  // The document's path comes from `a`, because the other app may have nothing open, but the
  // project id comes from the app whose file is wanted. Taking the first tree is enough while the
  // app has a single work.
  const { workspaceType, documentPath } = required(a.state.activeDocument);
  const { projectId } = required(app.state.workspaceTrees[0]);
  const folder = workspaceType === "long" ? "long-books" : "books";
  return `quillmere-v1/catalog-projects/${folder}/${projectId}/${documentPath}`;
}

const textIn = (app: SyncApp, a = app) => app.device.platform.files.readText(fileIn(app, a));

/** Changes the open text's file while the app is closed. */
async function damaged(app: SyncApp, change: (text: string) => string): Promise<SyncApp> {
  // `change` is given TEXT and not what the file holds now. Tests that have typed something else
  // first ignore the argument and return the damaged text themselves.
  await app.device.platform.files.writeText(fileIn(app, app), change(TEXT));
  return app.restart();
}

/** Types at the text's end, as an author who hasn't noticed the damage. */
async function typeOn(app: SyncApp): Promise<void> {
  app.state.updateDocument(`${app.state.document}她没有走。`);
  await app.state.flushDocument();
}

describe.each(["short", "long"] as const)("a text of a %s work", (kind) => {
  test.each(Object.entries(DAMAGE))(
    "that was %s is never sent, and comes back",
    async (damage, cut) => {
      const { a: sound, b } = await startWriters(kind);
      const a = await damaged(sound, cut);
      const opened = a.state.recoveryWarnings.map(({ message }) => message).join();
      // Nothing but the last sync tells a whole short text from a half one.
      const isTold = damage === "emptied" ? kind === "long" : damage !== "cut in half";
      expect(opened.includes("这份文稿的文件已损坏")).toBe(isTold);
      // This first sync comes before the typing, so the second one has to raise the question even
      // though the file has been saved again in between.
      await a.sync();
      await typeOn(a);
      const [issue] = (await a.sync()).issues;
      expect(issue).toMatchObject({
        reason: "conflict",
        message: expect.stringContaining("不完整"),
      });
      await b.sync();
      expect(await textIn(b, a)).toBe(TEXT);

      const adoption = { side: "remote", keys: [required(issue).key] } as const;
      expect((await a.sync({ adoption })).issues).toEqual([]);
      // The open document and its file are both compared, since the repair has to reach what the
      // author sees as well as the disk.
      expect([a.state.document, await textIn(a)]).toEqual([TEXT, TEXT]);
      expect((await a.sync()).issues).toEqual([]);
    },
  );

  test.each(Object.entries(DAMAGE))(
    "that was %s and then typed into, before any sync, is never sent",
    async (_, cut) => {
      const { a: sound, b } = await startWriters(kind);
      let a = await damaged(sound, cut);
      // Saving writes over the damaged file, and the restart drops what the app had in memory. The
      // sync must still know that this text grew out of a damaged one.
      await typeOn(a);
      a = await a.restart();
      await typeOn(a);
      const [issue] = (await a.sync()).issues;
      expect(issue).toMatchObject({ message: expect.stringContaining("不完整") });
      await b.sync();
      expect(await textIn(b, a)).toBe(TEXT);

      const adoption = { side: "remote", keys: [required(issue).key] } as const;
      expect((await a.sync({ adoption })).issues).toEqual([]);
      expect(a.state.document).toBe(TEXT);
      // After the repair, typing counts as ordinary work again. The two sentences expected on b
      // are these two; those typed onto the damaged text gave way to TEXT.
      for (let time = 0; time < 2; time++) {
        await typeOn(a);
        expect((await a.sync()).issues).toEqual([]);
      }
      await b.sync();
      expect(await textIn(b, a)).toBe(`${TEXT}她没有走。她没有走。`);
    },
  );

  test("keeps in the history what was typed into it before it came back", async () => {
    const { a: sound, b } = await startWriters(kind);
    const a = await damaged(sound, (text) => text.slice(0, 20));
    const type = async (app: SyncApp, text: string) => {
      app.state.updateDocument(text);
      await app.state.flushDocument();
      return (await app.sync()).issues;
    };
    await a.sync();
    const [issue] = await type(a, `${a.state.document}她没有走。`);
    await a.sync({ adoption: { side: "remote", keys: [required(issue).key] } });
    // Two later versions arrive from b after the repair, so the typed sentence has to be found in
    // the history behind newer ones.
    for (const text of [`${TEXT}二稿`, `${TEXT}三稿`]) {
      await type(b, text);
      expect((await a.sync()).issues).toEqual([]);
    }
    // The history is read once, before the first restore, and its versions are then restored one
    // by one until the sentence appears.
    for (const { id, canRestore } of (await a.request({ operation: "status" })).history) {
      if (canRestore) await a.request({ operation: "restore", historyId: id });
      if (a.state.document.includes("她没有走。")) return;
    }
    expect.unreachable("No version in the history has the sentence.");
  });

  test("that the author keeps as it is goes to the other devices", async () => {
    const { a: sound, b } = await startWriters(kind);
    const a = await damaged(sound, (text) => text.slice(0, 20));
    const [issue] = (await a.sync()).issues;
    // Choosing the local side is the author's consent, so the 20 characters replace the full text
    // on b as well.
    await a.sync({ adoption: { side: "local", keys: [required(issue).key] } });
    expect((await b.sync()).issues).toEqual([]);
    expect(await textIn(b, a)).toBe(TEXT.slice(0, 20));
    expect((await a.sync()).issues).toEqual([]);
  });

  test("that an earlier version has replaced is synced without a question", async () => {
    const { a: sound } = await startWriters(kind);
    const typed = `序。${TEXT}`;
    sound.state.updateDocument(typed);
    await sound.state.flushDocument();
    await sound.sync();
    const a = await damaged(sound, () => typed.slice(0, 20));
    await typeOn(a);
    for (const { id, canRestore } of (await a.request({ operation: "status" })).history) {
      if (canRestore) await a.request({ operation: "restore", historyId: id });
      if (a.state.document === TEXT) break;
    }
    // The loop also ends when no version matches, so the result is checked again here.
    expect(a.state.document).toBe(TEXT);
    expect((await a.sync()).issues).toEqual([]);
  });

  test("that was edited further up and then cut in half is never sent", async () => {
    const { a: sound, b } = await startWriters(kind);
    const type = async (app: SyncApp, text: string) => {
      app.state.updateDocument(text);
      await app.state.flushDocument();
    };
    const lines = Array.from({ length: 20 }, (_, at) => `第${at}场雪下了一整夜。`);
    await type(sound, lines.join("\n"));
    await sound.sync();
    await b.sync();
    // Saved but not synced: the storage has the twenty lines without 序。, so the cut file is not
    // simply a beginning of the synced text and still has to be recognised.
    await type(sound, ["序。", ...lines].join("\n"));
    const a = await damaged(sound, () => ["序。", ...lines.slice(0, 10)].join("\n"));
    const [issue] = (await a.sync()).issues;
    expect(issue).toMatchObject({ message: expect.stringContaining("不完整") });
    await b.sync();
    expect(await textIn(b, a)).toBe(lines.join("\n"));

    // What the author does in one save is no damage.
    await a.sync({ adoption: { side: "remote", keys: [required(issue).key] } });
    const [first = "", ...others] = lines;
    // Each version is one save followed by one sync: the first line moved to the end, then an
    // opening with only nine lines, then the full text again as the start for the next step.
    for (const own of [[...others, first], ["序。", ...lines.slice(0, 9)], lines]) {
      await type(a, own.join("\n"));
      expect((await a.sync()).issues).toEqual([]);
    }
    // Nor is a paragraph that is cut out, and pasted at the end after a save.
    const left = [...lines.slice(1, 5), ...lines.slice(10)];
    for (const own of [left, [...left, ...lines.slice(5, 10)]]) await type(a, own.join("\n"));
    expect((await a.sync()).issues).toEqual([]);
  });

  test("that the author replaces, and then again by a part of what was synced, is no damage", async () => {
    const { a } = await startWriters(kind);
    // The second text equals what "cut in half" leaves in a file, but here it arrives through the
    // app's own save.
    for (const text of ["新的一章。", TEXT.slice(0, TEXT.length / 2)]) {
      a.state.updateDocument(text);
      await a.state.flushDocument();
    }
    expect((await a.sync()).issues).toEqual([]);
  });

  test("that an edit both changes and shortens may be typed on after a restart", async () => {
    let { a } = await startWriters(kind);
    // replace changes only the first 他, which is enough to make the 60 characters differ from the
    // beginning of TEXT.
    a.state.updateDocument(TEXT.slice(0, 60).replace("他", "她"));
    await a.state.flushDocument();
    a = await a.restart();
    await typeOn(a);
    expect((await a.sync()).issues).toEqual([]);
  });

  test("that the author empties or shortens is synced without a question", async () => {
    let { a, b } = await startWriters(kind);
    a.state.updateDocument(TEXT.slice(0, 50));
    await a.state.flushDocument(); // and then some of it typed anew, or taken back
    // Each text is saved, and the app restarted, before it is synced. Whatever tells the author's
    // own cuts from damage therefore has to outlast a restart, even for the empty text.
    for (const text of [TEXT.slice(0, 100), "", "新的一章。", TEXT, `${TEXT}她没有走。`, TEXT]) {
      a.state.updateDocument(text);
      await a.state.flushDocument();
      a = await a.restart();
      expect((await a.sync()).issues).toEqual([]);
      await b.sync();
      expect(await textIn(b, a)).toBe(text);
    }
  });
});
