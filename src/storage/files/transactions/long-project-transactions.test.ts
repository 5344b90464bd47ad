import { expect, test } from "vitest";
import { memoryPlatform } from "@/platform/memory/platform";
import type { Platform } from "@/platform/platform";
import { faultyFiles, testEveryFault } from "../../../../tests/support/disk/faults";
import { storageOn, textsIn } from "../../../../tests/support/storage/files";
import { LONG_PROJECT_INTENT, LONG_PROJECT_STAGING } from "./long-project-intent";
import { LongProjectTransactions } from "./long-project-transactions";

const NOVEL = "catalog-projects/long-books/longbook_a";
const OLD = {
  "AGENTS.md": "规",
  "long/a.md": "旧",
  "long/gone.md": "去",
  "quillmere.json": "旧单",
};
const NEW = {
  "AGENTS.md": "规",
  "long/a.md": "新文",
  "long/b.md": "加\0",
  "quillmere.json": "新的单",
};
const WRITES = new Map([
  ["long/a.md", "新文"],
  ["long/b.md", "加\0"],
  ["quillmere.json", "新的单"],
]);

testEveryFault("the files of a change are all old or all new", {
  before: writeOldNovel,
  run: changeNovel,
  after: async (device, confirmed) => {
    const novel = await openedNovel(device);
    expect(confirmed ? [NEW] : [OLD, NEW]).toContainEqual(novel);
    await changeNovel(device);
    expect(await openedNovel(device)).toEqual(NEW);
    const { backend } = storageOn(device);
    expect(await backend.exists(`${NOVEL}/${LONG_PROJECT_INTENT}`)).toBe(false);
    expect(await backend.exists(`${NOVEL}/${LONG_PROJECT_STAGING}`)).toBe(false);
  },
});

testEveryFault("a change cut off after it was decided is finished by whichever start gets to it", {
  before: async (device) => {
    await writeOldNovel(device);
    const files = faultyFiles(device.files, { way: "dies afterwards", step: 6 });
    await Promise.race([changeNovel({ ...device, files }), files.death]);
    expect(files.steps.at(-1)).toContain("long-project-staged/0"); // one of three is in its place
  },
  run: openedNovel,
  after: async (device) => expect(await openedNovel(device)).toEqual(NEW),
});

test("a novel that is saved and opened at the same time loses neither", async () => {
  const device = await claimedDevice();
  const transactions = transactionsOn(device);
  const saves = Array.from({ length: 10 }, (_, count) => [
    transactions.commitLongProjectFiles(NOVEL, new Map([["long/a.md", `第${count}版`]])),
    transactions.withLock(NOVEL, (files) => files.recoverLongProjectFiles()),
  ]);
  await Promise.all(saves.flat());
  expect(await openedNovel(device)).toEqual({ "long/a.md": "第9版" });
});

test("a commit returns the versions that its files have from now on", async () => {
  const storage = storageOn(await claimedDevice());
  const { backend } = storage;
  const transactions = new LongProjectTransactions(storage);
  const versions = await transactions.commitLongProjectFiles(NOVEL, WRITES);
  expect([...versions.keys()]).toEqual([...WRITES.keys()]);
  for (const [path, version] of versions) {
    expect(await backend.fileVersion(`${NOVEL}/${path}`)).toBe(version);
  }
});

test("a change that contradicts itself is refused before anything is written", async () => {
  const device = await claimedDevice();
  await writeOldNovel(device);
  const refused: [path: string, deletes: string[]][] = [
    ["long/a.md", ["long/a.md"]],
    ["transactions/append-intent.json", []],
    ["../longbook_b/quillmere.json", []],
    ["long/a.md", ["transactions"]],
  ];
  for (const [path, deletes] of refused) {
    const commit = transactionsOn(device).commitLongProjectFiles(
      NOVEL,
      new Map([[path, "x"]]),
      deletes,
    );
    await expect(commit, path).rejects.toThrow();
  }
  expect(await textsIn(storageOn(device).backend, NOVEL)).toEqual(inNovel(OLD));
});

test("changes that earlier versions decided are finished; damaged ones are set aside", async () => {
  const device = await claimedDevice();
  const { backend } = storageOn(device);
  await writeOldNovel(device);
  const decide = (intent: unknown) =>
    backend.write(`${NOVEL}/${LONG_PROJECT_INTENT}`, JSON.stringify(intent));

  const writes = Array.from(WRITES, ([path, content]) => ({ path, content }));
  await decide({ schemaVersion: 1, writes, deletes: ["long/gone.md"] });
  expect(await openedNovel(device)).toEqual(NEW);

  const staged = `${LONG_PROJECT_STAGING}/0`;
  const write = { path: "long/a.md", staged, length: 2 };
  for (const [text, intent] of [
    ["半", { schemaVersion: 2, writes: [write], deletes: ["long/b.md"] }],
    ["\0\0", { schemaVersion: 2, writes: [write], deletes: ["long/b.md"] }],
    ["全文", { schemaVersion: 2, writes: [{ ...write, staged: "AGENTS.md" }], deletes: [] }],
  ] as const) {
    await backend.write(`${NOVEL}/${staged}`, text);
    await decide(intent);
    expect(await openedNovel(device)).toEqual(NEW);
    const kept = Object.entries(await textsIn(backend, NOVEL)).filter(([path]) =>
      path.includes(".corrupt-"),
    );
    expect(kept.map(([, one]) => one)).toContain(text);
    for (const [path] of kept) await backend.delete(path);
    await backend.delete(`${NOVEL}/${LONG_PROJECT_STAGING}`);
  }
});

function transactionsOn(device: Platform): LongProjectTransactions {
  return new LongProjectTransactions(storageOn(device));
}

async function writeOldNovel(device: Platform): Promise<void> {
  const { backend } = storageOn(device);
  for (const [path, text] of Object.entries(OLD)) await backend.write(`${NOVEL}/${path}`, text);
}

function changeNovel(device: Platform) {
  return transactionsOn(device).commitLongProjectFiles(NOVEL, WRITES, ["long/gone.md"]);
}

/** The novel's files, as whoever opens it finds them. */
function openedNovel(device: Platform): Promise<Record<string, string>> {
  return transactionsOn(device).withLock(NOVEL, async (files) => {
    await files.recoverLongProjectFiles();
    return Object.fromEntries(await files.readLongProjectFiles());
  });
}

function inNovel(files: Record<string, string>): Record<string, string> {
  return Object.fromEntries(
    Object.entries(files).map(([path, text]) => [`${NOVEL}/${path}`, text]),
  );
}

async function claimedDevice(): Promise<Platform> {
  const device = memoryPlatform();
  await device.claimWorkspace();
  return device;
}
