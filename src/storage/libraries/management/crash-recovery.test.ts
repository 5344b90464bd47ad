import { describe, expect, test } from "vitest";
import type { AppStorage } from "@/application/compose-storage";
import type { LibrarySelection } from "@/domain/catalog/library/selection";
import { memoryPlatform } from "@/platform/memory/platform";
import type { DeviceFiles, Platform } from "@/platform/platform";
import { faultyFiles, testEveryFault } from "../../../../tests/support/disk/faults";
import { textsIn } from "../../../../tests/support/storage/files";
import {
  addLibrary,
  createMutation,
  deviceWithLibrary,
  editMutation,
  libraryProposal,
} from "../../../../tests/support/storage/libraries";
import { appStorageOn } from "../../../../tests/support/storage/workspace";

/** The library of `deviceWithLibrary` in two groups, with three proposals, one of them accepted. */
async function prepare(device: Platform) {
  const { storage, libraries, overview, entry } = await deviceWithLibrary(device);
  const { libraryId } = overview;
  const peer = await addLibrary(storage);
  for (const members of [{ other: libraryId }, { plot: libraryId, draft: peer.libraryId }]) {
    await storage.projects.libraries.createGroup({ domain: "material", title: "组", members });
  }
  await libraries.saveProposal(libraryProposal("edit", editMutation(entry, "旧文", "改", "雪夜")));
  await libraries.saveProposal(libraryProposal("create", createMutation(entry, "新条目")));
  await libraries.saveProposal(libraryProposal("done", editMutation(overview, "", "介绍")));
  await libraries.applyProposal(overview, "done");
  return entry;
}

type Operation = (storage: AppStorage, entry: LibrarySelection) => Promise<unknown>;

const revision = { expectedProjectRevision: 3 };
const OPERATIONS: Record<string, Operation> = {
  "saving an entry": async ({ libraryManagement: libraries }, entry) =>
    libraries.saveDocument(entry, "新文", (await libraries.loadDocument(entry)).revision),
  "accepting an edit": (storage, entry) => storage.libraryManagement.applyProposal(entry, "edit"),
  "accepting a new entry": (storage, entry) =>
    storage.libraryManagement.applyProposal(entry, "create"),
  "rejecting an edit": (storage, entry) => storage.libraryManagement.rejectProposal(entry, "edit"),
  undoing: (storage, entry) => storage.libraryManagement.discardProposal(entry, "done"),
  "deleting an entry": (storage, entry) =>
    storage.libraryManagement.manage(entry, { kind: "delete-entry", ...revision }),
  "deleting the library": (storage, entry) =>
    storage.libraryManagement.manage(
      { ...entry, entryId: null },
      { kind: "delete-library", ...revision },
    ),
};

/** Every file of the catalog after a start, without the times and ids that differ between runs. */
async function stateAfterStart(device: Platform): Promise<string> {
  const storage = appStorageOn(device);
  const { catalogLibraries } = await storage.workspace.bootstrap();
  const files = Object.entries(await textsIn(storage.files.backend, "catalog-projects"));
  const lines = files.map((file) =>
    file
      .join("\n")
      .replace(/\d{4}-\d\d-\d\dT[\d:.]+Z/g, "<time>")
      .replace(/v1:\w+:\w+|(?:entry|materiallib|materialgroup)_\w+/g, "<id>"),
  );
  return JSON.stringify([lines.sort(), catalogLibraries?.projectDiagnostics], null, 1);
}

async function outcomesOf(operation: Operation) {
  const device = memoryPlatform();
  const entry = await prepare(device);
  const old = await stateAfterStart(device);
  await operation(appStorageOn(device), entry);
  const changed = await stateAfterStart(device);
  expect(changed).not.toBe(old);
  return { old, changed };
}

describe.each(Object.entries(OPERATIONS))("%s", (_, operation) => {
  let entry: LibrarySelection;
  let outcomes: ReturnType<typeof outcomesOf> | undefined;
  async function expectOldOrNew(device: Platform, confirmed: boolean): Promise<void> {
    outcomes ??= outcomesOf(operation);
    const { old, changed } = await outcomes;
    const state = await stateAfterStart(device);
    if (confirmed || state !== old) expect(state).toBe(changed);
  }

  testEveryFault("leaves the catalog wholly old or wholly new", {
    before: async (device) => {
      entry = await prepare(device);
    },
    run: (device) => operation(appStorageOn(device), entry),
    after: expectOldOrNew,
  });

  test("does so too when each read fails in turn", async () => {
    for (let failing = 1, reached = true; reached; failing += 1) {
      const device = memoryPlatform();
      const selected = await prepare(device);
      const reads = failingRead(device.files, failing);
      const done = operation(appStorageOn({ ...device, files: reads.files }), selected);
      const confirmed = await done.then(() => true).catch(() => false);
      await expectOldOrNew(device, confirmed);
      reached = reads.hasFailed();
    }
  }, 60_000);
});

test("after a save that failed at any write, the author's next save goes through", async () => {
  for (let step = 1; ; step += 1) {
    const { device, entry } = await deviceWithLibrary();
    const files = faultyFiles(device.files, { way: "fails half-way", step });
    const libraries = appStorageOn({ ...device, files }).libraryManagement;
    const { revision: base } = await libraries.loadDocument(entry);
    if (await libraries.saveDocument(entry, "新", base).catch(() => null)) return;
    await libraries.saveDocument(entry, "新文", base);
    expect((await libraries.loadDocument(entry)).content).toBe("新文");
  }
});

test("a pending change is replayed before the catalog's own edit, not over it", async () => {
  const { device, entry, libraries } = await deviceWithLibrary();
  const { revision: base } = await libraries.loadDocument(entry);
  // The intent takes two steps; the third begins to write the entry.
  const files = faultyFiles(device.files, { way: "fails half-way", step: 3 });
  const storage = appStorageOn({ ...device, files });
  await expect(storage.libraryManagement.saveDocument(entry, "新文", base)).rejects.toThrow();
  const { domain, libraryId } = entry;
  await storage.projects.libraries.saveOverview({ domain, libraryId, content: "介绍" });
  const { document, context } = await libraries.load(entry);
  expect([document.content, context.overview]).toEqual(["新文", "介绍"]);
});

function failingRead(files: DeviceFiles, failing: number) {
  let count = 0;
  const read = async <T>(answer: () => Promise<T>): Promise<T> => {
    count += 1;
    if (count === failing) throw new Error("The device failed.");
    return answer();
  };
  return {
    hasFailed: () => count >= failing,
    files: {
      ...faultyFiles(files),
      entry: (path) => read(() => files.entry(path)),
      list: (folder) => read(() => files.list(folder)),
      readText: (file) => read(() => files.readText(file)),
    } satisfies DeviceFiles,
  };
}
