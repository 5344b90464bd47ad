/*
 * Runs the composed app on an in-memory disk under fake timers, cuts its power at chosen instants
 * and checks what a fresh start brings back. Each restart replaces the device, the write control
 * and the app together, while the disk hands on what outlasts the cut, its notes among it. The
 * small helpers look up the current app and device when they are called, so they keep working
 * after a restart. Ordinary saves need the fake clock to move, whereas leaving puts notes on the
 * disk in the same instant.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { composeApp } from "@/application/compose";
import type { AppStore } from "@/application/store";
import { nearestNode } from "@/domain/workspace/work-documents";
import { MemoryDisk } from "@/platform/memory/files";
import { type MemoryPlatform, memoryPlatform } from "@/platform/memory/platform";
import { DiskWrites } from "../../../tests/support/disk/disk-writes";
import { required } from "../../../tests/support/required";

let disk: MemoryDisk;
let device: MemoryPlatform;
let writes: DiskWrites;
let app: AppStore;

const type = (text: string) => app.getState().updateDocument(text);
const leave = () => device.lifecycle.become("background");
const comeBack = () => device.lifecycle.become("active");
const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const createWork = (workspaceType: "short" | "long" = "short") =>
  app.getState().createWorkspace({ workspaceType, title: "雨夜" });

/** The app is gone in this very instant, and is started again. */
async function restart(prepare = () => {}) {
  disk = disk.afterPowerCut();
  device = memoryPlatform({ disk });
  writes = new DiskWrites();
  // Runs once the new disk and writes exist but before the app is composed, so a test can put old
  // notes back or make writes fail in time for the start to meet them.
  prepare();
  app = composeApp(writes.over(device));
  await app.getState().initialize();
  return app.getState();
}

/** Opens the work that holds the text for which no document was left. */
async function foundText(): Promise<string> {
  const { workspaceTrees, selectWorkspaceDocument } = app.getState();
  // Matched by its beginning only, so the rest of the title is free to vary.
  const work = workspaceTrees.find(({ label }) => label.startsWith("找回的文字"));
  const section = nearestNode(work, ({ label }) => label.startsWith("1 "));
  await selectWorkspaceDocument(required(section?.document));
  return app.getState().document;
}

beforeEach(async () => {
  // Must come before the app is composed, so that the timers it sets run only when a test advances
  // the clock.
  vi.useFakeTimers();
  disk = new MemoryDisk();
  await restart();
});
afterEach(() => void vi.useRealTimers());

describe.each(["short", "long", "no"] as const)("with %s work open", (kind) => {
  // Each way begins with 他 saved and ends with 他推开 typed. They differ in how much of that has
  // reached the document on disk when the power goes.
  const WAYS_TO_GO: Record<string, () => Promise<void> | void> = {
    "in the instant of a letter": () => {
      // No time passes between the letter and the leaving, so the 500 ms delay never gets to fire.
      type("他推开");
      leave();
    },
    "before the field has told of its last letter": () => {
      leave();
      // This edit arrives while the app is already away, so it has to be saved by the store
      // subscription and not by the lifecycle event.
      type("他推开");
    },
    "during a write that is lost": async () => {
      // The save of 他推 starts after 500 ms and is still held at the restart, so neither it nor the
      // text after it reaches the document.
      writes.hold();
      type("他推");
      await wait(500);
      type("他推开");
      leave();
    },
    "during a write that lands": async () => {
      writes.hold();
      type("他推");
      await wait(500);
      type("他推开");
      leave();
      writes.release();
      // Held again at once: the write of 他推 goes through, while the one that would follow with 他推开
      // stays stuck. The disk then holds a newer text than the last finished save, yet not the
      // newest.
      writes.hold();
      await wait(0);
    },
    "after a write that landed but was called failed, and one that was lost": async () => {
      const { files } = device;
      const move = files.move.bind(files);
      // The move is really done before the error is thrown, so the disk holds 他推 while the app
      // believes that the save failed. Recovery therefore meets a text on disk that the app never
      // counted as saved.
      vi.spyOn(files, "move").mockImplementationOnce(async (from, to) => {
        await move(from, to);
        throw new Error("The disk failed.");
      });
      type("他推");
      await wait(500);
      expect(app.getState().saveState).toBe("error");
      writes.failEvery = true;
      type("他推开");
      await wait(500);
      leave();
    },
    "after its save has failed": async () => {
      writes.failEvery = true;
      type("他推开");
      leave();
      await wait(0);
    },
  };

  test.each(Object.entries(WAYS_TO_GO))("an app that goes %s loses no word", async (_, go) => {
    if (kind !== "no") await createWork(kind);
    type("他");
    await wait(500);
    await go();
    // The first start must take the text up without a warning and clear its note. The second start
    // then shows that the text was written to the document and not merely displayed from the note.
    expect(await restart()).toMatchObject({ document: "他推开", recoveryWarnings: [] });
    expect(disk.notes.has("last-words")).toBe(false);
    expect((await restart()).document).toBe("他推开");
  });
});

describe("journaled texts", () => {
  beforeEach(() => createWork());

  /** A power cut brings back the journal of a text that was typed over since. */
  async function restartWithOldNotes(noted: string, typedSince: string) {
    type(noted);
    leave();
    // Copied in the instant of leaving, before the wait lets the save go on and the notes change.
    // The copy goes back after the power cut, when the document already holds the newer text.
    const notes = new Map(disk.notes);
    await wait(0);
    // Back in the foreground, the newer text is saved by the 500 ms delay instead of the immediate
    // save that edits cause while away.
    comeBack();
    type(typedSince);
    await wait(500);
    const restarted = await restart(() => {
      for (const [name, text] of notes) disk.notes.set(name, text);
    });
    expect(restarted.document).toBe(typedSince);
    return restarted.recoveryWarnings;
  }

  // Both distinct lines of the noted text still occur in the newer one, but 好。 stood there twice
  // and now stands once. A line is gone, so the noted text counts as lost and is kept.
  test("never take the place of a newer text, and are kept beside it", async () => {
    expect(await restartWithOldNotes("好。\n雨停了。\n好。", "雨停了。\n好。")).toHaveLength(1);
    expect(await foundText()).toBe("好。\n雨停了。\n好。");
    expect((await restart()).recoveryWarnings).toEqual([]);
  });

  // 走。 only ends the line 他说：走。 and doesn't begin it, so the line counts as replaced, not as
  // written on.
  test("are kept when their last line only stands within another", async () => {
    expect(await restartWithOldNotes("雨停了。\n走。", "雨停了。\n他说：走。")).toHaveLength(1);
    expect(await foundText()).toBe("雨停了。\n走。");
  });

  // With its only work deleted, the app types into the root text, which the next start turns into
  // a work. The list of exactly two titles would show a third if the noted text were imported as
  // well.
  test("of the root are kept beside the work that it has become, not imported once more", async () => {
    const { activeDocument, deleteWorkspaceProject } = app.getState();
    await deleteWorkspaceProject(required(activeDocument).projectId, "short");
    expect(await restartWithOldNotes("雨停了。\n走。", "雨停了。")).toHaveLength(1);
    expect(await foundText()).toBe("雨停了。\n走。");
    const titles = (await restart()).workspaceTrees.map(({ label }) => label);
    expect(titles).toEqual(["旧版文稿", expect.stringMatching("找回的文字")]);
  });

  // 雨停 grew into 雨停了。 and 好。 into 好。他说, with 夜里 put before them. Every noted line still begins a
  // line of the newer text, in the same order, so nothing is lost and no warning is due.
  test("are dropped when the author has only written on", async () => {
    expect(await restartWithOldNotes("雨停\n\n好。", "夜里\n雨停了。\n\n好。他说")).toEqual([]);
  });

  test("never go into another document, though that holds the same text", async () => {
    type("第一部");
    leave();
    const noted = new Map(disk.notes);
    comeBack();
    await createWork();
    const { document } = app.getState();
    // The notes date from when the first work was open, but the second is open now. Its text must
    // come back just as it was before the cut.
    const restarted = await restart(() => {
      for (const [name, text] of noted) disk.notes.set(name, text);
    });
    expect(restarted.document).toBe(document);
  });

  test("wait for a start that can write", async () => {
    type("他推开");
    leave();
    const full = await restart(() => {
      writes.failEvery = true;
    });
    expect(full).toMatchObject({
      phase: "ready",
      recoveryWarnings: [{ message: expect.stringContaining("暂时无法保存") }],
    });
    expect((await restart()).document).toBe("他推开");
  });

  // The start on a full disk can't take up 他推开, so that text still waits when 后来 is typed. The
  // newer text must end up in the document and the older one beside it, whether or not 后来 could be
  // saved normally.
  test.each([
    ["stays full", true],
    ["has space again", false],
  ])("that wait outlast what is typed meanwhile, on a disk that %s", async (_, staysFull) => {
    type("他推开");
    leave();
    await restart(() => {
      writes.failEvery = true;
    });
    writes.failEvery = staysFull;
    type("后来");
    leave();
    await wait(0);
    const { document, recoveryWarnings } = await restart();
    expect(document).toBe("后来");
    expect(recoveryWarnings).toHaveLength(1);
    expect(await foundText()).toBe("他推开");
    expect(disk.notes.has("last-words")).toBe(false);
  });

  test("are only for leaving: without auto-save, what is typed afterwards stays unwritten", async () => {
    await app.getState().updatePreferences({ autoSave: false });
    type("走之前");
    leave();
    await wait(0);
    comeBack();
    type("回来以后");
    // Far longer than the delay and its two-second limit, so an automatic save would surely have
    // happened by now.
    await wait(5000);
    expect(await restart()).toMatchObject({ document: "走之前", recoveryWarnings: [] });
  });

  test("that could not be journaled, or only in part, block nothing else", async () => {
    // Leaves a note cut off after 20 characters and reports a failure, and the delete below leaves
    // it lying there. The next start has to pass over the torn note, while the ordinary save still
    // brings the text through.
    vi.spyOn(device.notes, "write").mockImplementation((name, text) => {
      disk.notes.set(name, text.slice(0, 20));
      throw new Error("No space.");
    });
    vi.spyOn(device.notes, "delete").mockImplementation(() => {});
    type("他推开");
    leave();
    await wait(0);
    expect(await restart()).toMatchObject({ document: "他推开", recoveryWarnings: [] });
  });
});

test("unsent prompts outlast the app, and one that was sent never comes back", async () => {
  const { setUnsentPrompt } = app.getState();
  setUnsentPrompt("a", "写一个开头");
  setUnsentPrompt("b", "还没");
  // In the foreground a changed prompt is not noted yet; leaving does that. The change to b
  // afterwards is noted because the app is away.
  expect(disk.notes.size).toBe(0);
  leave();
  setUnsentPrompt("b", "还没写完");
  expect([...(await restart()).unsentPrompts]).toEqual([
    ["a", "写一个开头"],
    ["b", "还没写完"],
  ]);
  app.getState().setUnsentPrompt("a", ""); // sent, and the app is gone before it is left again
  expect([...(await restart()).unsentPrompts]).toEqual([["b", "还没写完"]]);
});

// The rejected change must leave no note, or the next start would bring back a setting that the
// author was told had failed. That is why autoSave is still true at the end.
test("settings changed in the last instant hold, and one that failed stays away", async () => {
  const { updatePreferences, saveAppearance } = app.getState();
  writes.failNext = "writeText";
  await expect(updatePreferences({ autoSave: false })).rejects.toThrow();
  expect(disk.notes.size).toBe(0);
  // Not awaited, so the power goes while both saves are under way and the settings have to come
  // back from the notes.
  void saveAppearance("dark");
  void updatePreferences({ editorFontSize: 20 });

  const set = { appearance: "dark", editorFontSize: 20, autoSave: true };
  expect((await restart()).preferences).toMatchObject(set);
  expect(disk.notes.size).toBe(0);
  expect((await restart()).preferences).toMatchObject(set);
});
