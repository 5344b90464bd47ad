/*
 * Checks that a sync write or an initialisation interrupted at some point leaves the old data or
 * the new, never a mix. A scenario prepares a device, runs one operation and then looks at what a
 * fresh start finds there. The operation counts as confirmed when its promise resolved, and then
 * only the new data will do. The scenarios run under the shared crash harness and again in a loop
 * here that fails one disk call at a time. The last tests cover refusals, which must leave the
 * files as they were.
 */
import { describe, expect, test } from "vitest";
import { sameSyncContent } from "@/domain/sync/content";
import { emptyConversationSyncState } from "@/domain/sync/conversations/local-state";
import { type SyncItem, syncKey } from "@/domain/sync/item";
import { newSyncMetadata } from "@/domain/sync/metadata";
import type { Platform } from "@/platform/platform";
import { type Scenario, testEveryFault } from "../../../tests/support/disk/faults";
import { FaultyDevice } from "../../../tests/support/disk/faulty-device";
import { storageOn, textsIn } from "../../../tests/support/storage/files";
import { appStorageOn, newNovel } from "../../../tests/support/storage/workspace";
import {
  claimedDevice,
  itemsOfAnotherDevice,
  markdownPaths,
  withFiles,
} from "../../../tests/support/sync/workspace";

const { story, novel, library } = await itemsOfAnotherDevice();

/** Starts the app, which must find nothing wrong and leave nothing of the sync behind. */
async function started(device: Platform) {
  const storage = appStorageOn(device);
  const loaded = await storage.workspace.bootstrap();
  // Only messages with one of these two wordings count as trouble. The warning of a rolled back
  // initialisation says 没有完成, which the pattern doesn't match, so a rollback to the old data is
  // still accepted.
  expect(loaded.recoveryWarnings.filter(({ message }) => /未完成|无法/.test(message))).toEqual([]);
  expect(loaded.catalogLibraries?.projectDiagnostics).toEqual([]);
  expect(await storage.deviceSyncWorkspace.needsRecovery()).toBe(false);
  const { items, issues } = await storage.deviceSyncWorkspace.list();
  expect(issues).toEqual([]);
  return { ...storage, items };
}

/**
 * Null stands for an absent work: a null old makes this a creation, a null next a removal.
 * Preparing applies the old item onto nothing, so it goes through the same code as the write under
 * test.
 */
function syncWrite(old: SyncItem | null, next: SyncItem | null): Scenario {
  const key = syncKey(old ?? next ?? story);
  const apply = (device: Platform, expected: SyncItem | null, item: SyncItem | null) =>
    appStorageOn(device).deviceSyncWorkspace.apply(key, expected, item);
  return {
    before: (device) => apply(device, null, old),
    run: (device) => apply(device, old, next),
    async after(device, confirmed) {
      // At most one work may exist. An empty list becomes null, which matches the absent side of a
      // creation or a removal.
      const [found = null, ...others] = (await started(device)).items;
      expect(others).toEqual([]);
      const allowed = confirmed ? [next] : [old, next];
      expect(allowed.some((item) => sameSyncContent(item, found))).toBe(true);
    },
  };
}

function edited(item: SyncItem): SyncItem {
  const [first = "", second = ""] = markdownPaths(item);
  return withFiles(item, { [first]: "一", [second]: "二", "notes/new.md": "三" });
}

/**
 * The changed novel starts with an extra note that the edited one lacks, so this write has to
 * delete a file as well as change and add some.
 */
const WRITES = {
  "a new library": syncWrite(null, library),
  "a new story": syncWrite(null, story),
  "a changed story": syncWrite(story, edited(story)),
  "a changed novel": syncWrite(withFiles(novel, { "notes/old.md": "旧" }), edited(novel)),
  "a removed library": syncWrite(library, null),
};

const OLD_ROOT_FILES = ["legacy-workspace-import-v1.next", "legacy-workspace-import-v1.sha256"];
const NO_SIGNAL = new AbortController().signal;

/**
 * Leaves one trace of each kind that an initialisation must deal with: a work, old root files,
 * metadata of the device "old", a synced conversation book and unsaved text in the journal. The
 * corrupt backup is the exception, as it has to survive either outcome.
 */
async function putOldData(device: Platform): Promise<void> {
  const { workspace, files, conversationSyncState, textJournal } = appStorageOn(device);
  await workspace.bootstrap();
  await workspace.createProject(newNovel());
  for (const file of OLD_ROOT_FILES) await files.backend.write(file, "book_legacy_next");
  await files.backend.write("config/device-sync.json", JSON.stringify(newSyncMetadata("old")));
  await files.backend.write("model.json.corrupt-1", "kept");
  const books = { [syncKey(novel)]: { sessions: {} } };
  await conversationSyncState.write({ ...emptyConversationSyncState("space", []), books });
  textJournal.keep({ selection: newNovel().initialDocument, content: "未保存" }, []);
}

const INITIALIZATION: Scenario = {
  before: putOldData,
  async run(device) {
    const { initialization } = appStorageOn(device).deviceSyncWorkspace;
    const { fingerprint } = await initialization.inspect();
    await initialization.replace([library], newSyncMetadata("new"), fingerprint, NO_SIGNAL);
  },
  async after(device, confirmed) {
    const { items, files, conversationSyncState } = await started(device);
    const texts = await textsIn(files.backend);
    // Gathered into one object and compared whole, so that new works beside an old device id or a
    // leftover journal match neither side.
    const found = {
      keys: items.map(syncKey),
      deviceId: JSON.parse(texts["config/device-sync.json"] ?? "").deviceId,
      rootFiles: OLD_ROOT_FILES.filter((file) => file in texts),
      syncedConversations: Object.keys((await conversationSyncState.read())?.books ?? {}),
      hasJournal: device.notes.read("last-words") !== null,
    };
    const keys = [syncKey(novel)];
    const allOld = {
      keys,
      deviceId: "old",
      rootFiles: OLD_ROOT_FILES,
      syncedConversations: keys,
      hasJournal: true,
    };
    const allNew = {
      keys: [syncKey(library)],
      deviceId: "new",
      rootFiles: [],
      syncedConversations: [],
      hasJournal: false,
    };
    expect(confirmed ? [allNew] : [allOld, allNew]).toContainEqual(found);
    expect(texts["model.json.corrupt-1"]).toBe("kept");
  },
};

const INTENT = "config/device-sync-initialize-intent.json";
type Backend = ReturnType<typeof storageOn>["backend"];

// Each entry harms the intent or the staged works that recovery relies on. Without the new works
// the old ones have to come back; in the other cases the folders still tell how far the swap got.
describe.each<[string, (backend: Backend) => Promise<void>]>([
  ["an emptied intent", (backend) => backend.write(INTENT, "")],
  ["an intent that no version has written", (backend) => backend.write(INTENT, "{}")],
  ["no intent", (backend) => backend.delete(INTENT)],
  ["no new works", (backend) => backend.delete("device-sync-initialize/next/catalog-projects")],
])("after a crash that leaves %s", (_, damage) => {
  testEveryFault("an initialisation is all old or all new", {
    ...INITIALIZATION,
    async after(device, confirmed) {
      const { backend } = storageOn(device);
      // Many crashes leave no intent, because it exists only from the commit point until recovery
      // has finished. Those are checked without any damage.
      if (await backend.exists(INTENT)) await damage(backend);
      await INITIALIZATION.after(device, confirmed);
    },
  });
});

describe.each(Object.entries({ ...WRITES, "an initialisation": INITIALIZATION }))(
  "%s",
  { timeout: 120_000 },
  (_, scenario) => {
    testEveryFault("is all old or all new at the next start", scenario);

    test("and after any one failed read, or a write that fails though it has landed", async () => {
      const prepared = new FaultyDevice();
      await prepared.platform.claimWorkspace();
      await scenario.before?.(prepared.platform);
      // Fails the first call, then the second, and so on until a run ends before reaching the
      // chosen one. If a run makes 12 calls, pass 13 sees no fault, sets wasHit to false and is
      // the last, though its result is still checked.
      for (let failing = 1, wasHit = true; wasHit; failing += 1) {
        const device = new FaultyDevice(prepared.disk.afterPowerCut());
        await device.platform.claimWorkspace();
        let seen = 0;
        // Set after the workspace is claimed, so the count starts with the calls of the scenario
        // itself.
        device.faults = () => (++seen === failing ? "fails afterwards" : undefined);
        // A rejection is no test failure here. It only means that the old data is allowed too.
        const confirmed = await scenario.run(device.platform).then(
          () => true,
          () => false,
        );
        wasHit = seen >= failing;
        const { platform } = device.restarted();
        await platform.claimWorkspace();
        await scenario.after(platform, confirmed);
      }
    });
  },
);

// Each row gives the expected message, something done after the inspection, the signal and the
// items. Saving the document makes the fingerprint stale, the second signal is aborted from the
// start, and staging the same story twice finds its folder taken.
test.each<[string, (device: Platform) => Promise<unknown>, AbortSignal, readonly SyncItem[]]>([
  [
    "本机数据已变化",
    (device) => appStorageOn(device).documents.save(newNovel().initialDocument, "新"),
    NO_SIGNAL,
    [story],
  ],
  ["同步已取消", async () => {}, AbortSignal.abort(), [story]],
  ["同步目标目录已被占用", async () => {}, NO_SIGNAL, [story, story]],
])("an initialisation refused with %s changes nothing", async (message, change, signal, items) => {
  const device = await claimedDevice();
  await putOldData(device);
  const { deviceSyncWorkspace, files } = appStorageOn(device);
  const { fingerprint, itemCount } = await deviceSyncWorkspace.initialization.inspect();
  expect(itemCount).toBe(1);
  await change(device);
  // Taken after the row's own change, so that only what the refused replacement does could make a
  // difference.
  const before = await textsIn(files.backend);
  const metadata = newSyncMetadata("new");
  await expect(
    deviceSyncWorkspace.initialization.replace(items, metadata, fingerprint, signal),
  ).rejects.toThrow(message);
  expect(await textsIn(files.backend)).toEqual(before);
});
