import { describe, expect, test } from "vitest";
import { toSyncModelConfig } from "@/domain/standalone/sync-models";
import { newSyncMetadata, type SyncMetadata } from "@/domain/sync/metadata";
import { syncModelConfigItem } from "@/domain/sync/models/item";
import { MemoryDisk } from "@/platform/memory/files";
import { memoryPlatform } from "@/platform/memory/platform";
import type { Platform, SecretStore } from "@/platform/platform";
import { faultyFiles, testEveryFault } from "../../../../tests/support/disk/faults";
import { modelConfig } from "../../../../tests/support/models/configs";
import { storageOn } from "../../../../tests/support/storage/files";
import { MobileSyncMetadataStore, SYNC_METADATA_FILE } from "./metadata-store";
import { SyncSecretVault } from "./secret-vault";

async function setUp() {
  const disk = new MemoryDisk();
  const device = memoryPlatform({ disk });
  await device.claimWorkspace();
  const files = storageOn(device);
  const { backend } = files;
  const open = (secrets: Partial<SecretStore> = {}) =>
    new MobileSyncMetadataStore(files, new SyncSecretVault({ ...device.secrets, ...secrets }));
  const heldKeys = () => [...disk.secrets.values()].join().match(/sk-\w+/g) ?? [];
  return { disk, backend, open, heldKeys };
}

function metadataWith(...apiKeys: readonly string[]): SyncMetadata {
  const history = apiKeys.map((apiKey, at) => ({
    id: `entry-${at}`,
    key: "model-config:own",
    title: "own",
    at: "2026-01-01T08:00:00.000Z",
    description: "",
    item: syncModelConfigItem(toSyncModelConfig(modelConfig("own")), apiKey),
  }));
  return { ...newSyncMetadata("device"), history };
}

const fail = () => Promise.reject(new Error("The secure store failed."));

test("keys stand in the secure store alone, each once, and only while they are referenced", async () => {
  const { backend, open, heldKeys } = await setUp();
  const store = open();
  expect(await store.read()).toBeNull();
  await store.write(metadataWith("sk-one", "sk-one", "sk-two"));
  expect(await backend.read(SYNC_METADATA_FILE)).not.toContain("sk-");
  expect(heldKeys()).toEqual(["sk-one", "sk-two"]);
  expect(await open().read()).toEqual(metadataWith("sk-one", "sk-one", "sk-two"));

  await open({ delete: fail }).write(metadataWith("sk-two"));
  expect(heldKeys()).toEqual(["sk-one", "sk-two"]);
  await open().write(metadataWith("sk-two"));
  expect(heldKeys()).toEqual(["sk-two"]);
});

test("a key that is gone is dropped; a failing secure store fails, and changes nothing", async () => {
  const { disk, open } = await setUp();
  await open().write(metadataWith("sk-one"));
  await expect(open({ get: fail }).read()).rejects.toThrow(
    "无法读取系统安全区中已同步的 API Key。",
  );
  await expect(open({ set: fail }).write(metadataWith("sk-two"))).rejects.toThrow(
    "无法把同步的 API Key 保存到系统安全区。",
  );
  expect(await open().read()).toEqual(metadataWith("sk-one"));
  disk.secrets.clear();
  expect(await open().read()).toEqual(metadataWith(""));
});

test("a file replaced by someone else is noticed, and a damaged one is left alone", async () => {
  const { backend, open } = await setUp();
  const store = open();
  await store.write(newSyncMetadata("first"));
  await backend.write(SYNC_METADATA_FILE, JSON.stringify(newSyncMetadata("other")));
  expect((await store.read())?.deviceId).toBe("other");
  await backend.write(SYNC_METADATA_FILE, "{");
  await expect(store.read()).rejects.toThrow();
  expect(await backend.read(SYNC_METADATA_FILE)).toBe("{");
});

describe("the versions of a long novel", () => {
  const storeOn = (device: Platform) =>
    new MobileSyncMetadataStore(storageOn(device), new SyncSecretVault(device.secrets));

  /** One history entry for each list of first chapters. The other 1,500 files are the same in all. */
  function versions(...firstChapters: readonly string[]): SyncMetadata {
    const rest = Array.from({ length: 1500 }, (_, at) => [`c/${at}.md`, `第 ${at} 章`]);
    const history = firstChapters.map((text) => {
      const first = Array.from(text, (chapter, at) => [`a/${at}.md`, chapter]);
      const files = Object.fromEntries([...rest, ...first]);
      const item = { kind: "long-book", id: "n", title: "灯塔", files } as const;
      return {
        id: text,
        key: "long-book:n",
        title: "",
        at: "2026-01-01T08:00Z",
        description: "",
        item,
      };
    });
    return { ...newSyncMetadata("device"), history };
  }

  testEveryFault("are all old or all new after a write", {
    before: (device) => storeOn(device).write(versions("a", "b")),
    async run(device) {
      const store = storeOn(device);
      await store.read();
      await store.write(versions("b", "c"));
    },
    async after(device, confirmed) {
      const allowed = [versions("b", "c"), ...(confirmed ? [] : [versions("a", "b")])];
      expect(allowed).toContainEqual(await storeOn(device).read());
    },
  });

  test("share what is equal on disk, also after a new chapter, and leave nothing behind", async () => {
    const device = memoryPlatform();
    await device.claimWorkspace();
    const files = faultyFiles(device.files);
    const store = storeOn({ ...device, files });
    const partsWritten = () => files.steps.filter((step) => /^writeText.*-parts/.test(step)).length;
    await store.write(versions("a"));
    expect(partsWritten()).toBe(3);
    await store.write(versions("a", "b"));
    expect(partsWritten()).toBe(4);
    await store.write(versions("a", "b", "bc"));
    expect(partsWritten()).toBe(5);

    const earlier = await store.read();
    await store.write(versions());
    expect(await storageOn(device).backend.list("config/device-sync-parts")).toEqual([]);
    await store.write(earlier ?? versions());
    expect(await storeOn(device).read()).toEqual(versions("a", "b", "bc"));
  });
});
