/*
 * Runs the common device contracts for files, binary files and digests in a browser, and adds
 * tests for what concerns browsers alone: tabs competing for the workspace, stored chunks, an old
 * database, lost keys and secrets on the disk. The helper openTab loads a blank page and returns
 * objects whose methods run inside it. Tabs of one BrowserContext share their storage, so another
 * tab on the same device can take the place of a restart. A tab claims the workspace as it opens,
 * and one whose claim fails can't write.
 */
import { mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type BrowserContext, chromium, type Page } from "playwright-core";
import { describe, expect, inject, test } from "vitest";
import { base64Files } from "@/platform/base64-files";
import type { WorkspaceDatabase } from "@/platform/browser/workspace-database";
import type { DeviceFiles, SecretStore } from "@/platform/platform";
import { findChromium } from "../support/browser/chromium";
import { inPage } from "../support/browser/in-page";
import { browserForTests } from "../support/browser/pages";
import {
  testBinaryFiles,
  testDigests,
  testTransactionalFiles,
} from "../support/disk/device-contract";

const browser = browserForTests();

/**
 * The page loads this module by its path. The two types below are erased before the tests run, so
 * none of its code is loaded here.
 */
const DEVICE = "/tests/support/browser/browser-device.page.ts";
type Lifecycle = typeof import("../support/browser/browser-device.page").lifecycle;
type PageDigests = typeof import("../support/browser/browser-device.page").digests;

interface Tab {
  readonly page: Page;
  readonly claimed: boolean;
  readonly files: DeviceFiles;
  readonly secrets: SecretStore;
}

async function openTab(device: BrowserContext): Promise<Tab> {
  const page = await device.newPage();
  // IndexedDB needs a page with a real origin, which about:blank doesn't have.
  await page.goto(`${inject("sources")}/tests/support/browser/blank.html`);
  // The claim is awaited here, so it is settled before a test uses the files or secrets. A tab
  // that gets false still receives both objects.
  return {
    page,
    claimed: await inPage<Pick<WorkspaceDatabase, "claim">>(page, DEVICE, "workspace").claim(),
    files: inPage(page, DEVICE, "files"),
    secrets: inPage(page, DEVICE, "secrets"),
  };
}

testTransactionalFiles("in a browser", async (quota) => {
  const device = await browser.newDevice();
  const { page, files } = await openTab(device);
  const debug = await device.newCDPSession(page);
  if (quota !== undefined) {
    // The quota is set for one origin, which is known once the tab has loaded its page. Without a
    // quota the browser's own limit stays.
    const { origin } = new URL(page.url());
    await debug.send("Storage.overrideQuotaForOrigin", { origin, quotaSize: quota });
  }
  return {
    files,
    killAndRestart: async () => {
      // Starts listening before the crash is sent, so that the event can't be missed.
      const dead = page.waitForEvent("crash");
      debug.send("Page.crash").catch(() => {}); // the crashed page never replies
      await dead;
      // The files returned belong to a new page on the same storage; the object of the crashed
      // page can't be used any more.
      return (await openTab(device)).files;
    },
  };
});

testBinaryFiles("in a browser", async () => {
  const { files } = await openTab(await browser.newDevice());
  return { files, binaryFiles: base64Files(files) };
});

testDigests("in a browser", async () => {
  const { page } = await openTab(await browser.newDevice());
  const digests = inPage<PageDigests>(page, DEVICE, "digests");
  // Bytes go into the page as a plain array of numbers, and the answer becomes a Uint8Array again
  // here.
  return { sha256: async (bytes) => Uint8Array.from(await digests.sha256([...bytes])) };
});

describe("a browser", () => {
  test("gives the workspace to one tab, and to the next once that is closed", async () => {
    const device = await browser.newDevice();
    const first = await openTab(device);
    await first.files.writeText("chapter.md", "第一个窗口");

    const second = await openTab(device);
    expect([first.claimed, second.claimed]).toEqual([true, false]);
    await expect(second.files.writeText("chapter.md", "第二个窗口")).rejects.toThrow();
    await expect(second.secrets.set("key", "x")).rejects.toThrow();
    expect(await first.files.readText("chapter.md")).toBe("第一个窗口");

    // Closing the page frees the claim. The second tab is still open but made its claim once, on
    // opening, so the third one gets the workspace.
    await first.page.close();
    const third = await openTab(device);
    expect(third.claimed).toBe(true);
    expect(await third.files.readText("chapter.md")).toBe("第一个窗口");
  });

  test("keeps a long text through moves, and frees its chunks with the file", async () => {
    const { page, files } = await openTab(await browser.newDevice());
    // The emoji takes two UTF-16 units, so a text has 400,000 × 3 + 1 = 1,200,001 of them. A cut
    // after 2, 5 or 8 units would fall inside an emoji, and reading has to join the halves again.
    const [old, fresh] = ["旧", "新"].map((end) => `${"长😀".repeat(400_000)}${end}`) as [
      string,
      string,
    ];
    await files.writeText("book/index.json", old);
    // Compared before expect, so that a failure prints true and false and not two texts of over a
    // million units.
    expect((await files.readText("book/index.json")) === old).toBe(true);
    await files.writeText("book/staged", fresh); // shares all chunks but the last
    // The target exists already, so this move replaces its text.
    await files.move("book/staged", "book/index.json");
    await files.move("book", "shelf/book");
    // Deleting a name that doesn't exist is no error and leaves the rest alone.
    await files.delete("nothing");
    expect((await files.readText("shelf/book/index.json")) === fresh).toBe(true);
    expect(await files.list("")).toEqual([{ name: "shelf", kind: "folder" }]);

    await files.delete("shelf");
    const left = await page.evaluate(`new Promise((counted) => {
      indexedDB.open("quillmere").onsuccess = ({ target: { result } }) => {
        const counting = result.transaction("files").objectStore("files").count();
        counting.onsuccess = () => counted(counting.result);
      };
    })`);
    // Counts the raw entries of the store, so anything left behind by the replaced text or by the
    // moves would show.
    expect(left).toBe(0);
  });

  test("reads the files of database version 1", async () => {
    const device = await browser.newDevice();
    const page = await device.newPage();
    await page.goto(`${inject("sources")}/tests/support/browser/blank.html`);
    // Builds the old layout by hand: a text of 200,000 characters as one value under one key. The
    // connection is closed at the end, as an open one would block an upgrade to a later version.
    await page.evaluate(`new Promise((opened) => {
      const opening = indexedDB.open("quillmere", 1);
      opening.onupgradeneeded = () => {
        opening.result.createObjectStore("secrets");
        opening.result.createObjectStore("files").put("旧".repeat(200000), ["", 1, "a.md"]);
      };
      opening.onsuccess = () => opened(opening.result.close());
    })`);
    const { files } = await openTab(device);
    await files.move("a.md", "b.md");
    await files.delete("nothing");
    expect((await files.readText("b.md")) === "旧".repeat(200_000)).toBe(true);
  });

  test("reports the background state when its page unloads", async () => {
    const { page } = await openTab(await browser.newDevice());
    const lifecycle = inPage<Lifecycle>(page, DEVICE, "lifecycle");
    await lifecycle.keepLastState();
    // Nothing is recorded before the page unloads. The reload then leaves the state behind for the
    // second read.
    expect(await lifecycle.lastState()).toBeNull();
    await page.reload();
    expect(await lifecycle.lastState()).toBe("background");
  });

  test("reads a secret whose key is lost as absent, and can replace it", async () => {
    const { page, secrets } = await openTab(await browser.newDevice());
    await secrets.set("model", "old");
    // Removes entry 0 and leaves the entry of the secret alone, yet the secret can't be read
    // afterwards. Waiting for oncomplete makes sure that the deletion is committed.
    await page.evaluate(`new Promise((deleted) => {
      indexedDB.open("quillmere").onsuccess = ({ target }) => {
        const change = target.result.transaction("secrets", "readwrite");
        change.objectStore("secrets").delete(0);
        change.oncomplete = () => deleted();
      };
    })`);
    expect(await secrets.get("model")).toBeNull();
    await secrets.set("model", "new");
    expect(await secrets.get("model")).toBe("new");
  });

  test("keeps secrets over a restart, and nowhere on its disk in the clear", async () => {
    // The browser gets a folder known to the test, so that its raw files can be searched and a
    // second browser can start from them.
    const disk = await mkdtemp(join(tmpdir(), "quillmere-"));
    const secret = "sk-0123456789abcdef";
    const before = await startOn(disk);
    const tab = await openTab(before);
    await tab.files.writeText("note.md", "a plain note");
    await tab.secrets.set("model", secret);
    await tab.secrets.set("gone", secret);
    await tab.secrets.delete("gone");
    // Closed before the search, so that the browser is done with writing and the folder is free
    // for the second start.
    await before.close();

    // Proves that the search can find stored text at all. Without this, not finding the secret
    // below would say nothing.
    expect(await folderContains(disk, "a plain note"), "a text can be found on this disk").toBe(
      true,
    );
    // This covers the deleted entry as well, which held the same secret.
    expect(await folderContains(disk, secret)).toBe(false);

    const after = await startOn(disk);
    const { secrets } = await openTab(after);
    expect(await secrets.get("model")).toBe(secret);
    expect(await secrets.get("gone")).toBeNull();
    await after.close();
    await rm(disk, { recursive: true });
  });
});

function startOn(disk: string): Promise<BrowserContext> {
  return chromium.launchPersistentContext(disk, { executablePath: findChromium() });
}

async function folderContains(folder: string, text: string): Promise<boolean> {
  // Stored strings may take one byte or two per character: the letter a is 61 in the first form
  // and 61 00 in the second, in hex.
  const forms = [Buffer.from(text, "latin1"), Buffer.from(text, "utf16le")];
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    // In a recursive listing the name lacks the folder of the entry, which parentPath adds.
    const content = await readFile(join(entry.parentPath, entry.name));
    if (forms.some((form) => content.includes(form))) return true;
  }
  return false;
}
