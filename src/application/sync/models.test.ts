import { describe, expect, test, vi } from "vitest";
import { providerPreset } from "@/domain/models/providers";
import { movedModelAddresses } from "@/domain/sync/models/moves";
import { WORKSPACE_ROOT_DIRECTORY } from "@/storage/files/backend/device-file-tree-backend";
import { apiKeySecureStoreKey } from "@/storage/models/key-store";
import { doneValue } from "../../../tests/support/apps/outcome";
import { type CallFault, FULL_DISK, NO_FAULTS } from "../../../tests/support/disk/faulty-device";
import { modelConfig } from "../../../tests/support/models/configs";
import { type SyncApp, startSyncApps } from "../../../tests/support/sync/apps";

const [OLD, NEW] = ["https://old.cn", "https://new.cn"];
/** The author's answer when another device has moved the model. */
const TAKE_MOVE = { adoption: { side: "remote", keys: ["model-config:own"] } } as const;

const saveModelAt = async (app: SyncApp, baseUrl: string) =>
  doneValue(await app.state.saveModel(modelConfig("own", { baseUrl }), `key of ${baseUrl}`));

const addressAndKey = (app: SyncApp) => [
  app.state.modelSettings.models[0]?.baseUrl,
  app.device.disk.secrets.get(apiKeySecureStoreKey("own")),
];

test.each<[CallFault, (string | undefined)[]]>([
  ["fails", [OLD, `key of ${OLD}`]],
  ["fails afterwards", [NEW, `key of ${NEW}`]],
  ["dies", [OLD, undefined]],
  ["dies afterwards", [NEW, undefined]],
])("a synced model that moves keeps no other address's key when its write %s", async (...step) => {
  const [fault, expected] = step;
  const { a, b } = await startSyncApps();
  await a.write("short", "雨夜", "雨。");
  await saveModelAt(a, OLD);
  await a.sync();
  await b.sync();
  await saveModelAt(a, NEW);
  await a.sync();
  // Whoever can write to the storage could have moved it, so the author sees the address first.
  for (const request of [TAKE_MOVE, {}]) {
    expect((await b.sync(request)).issues.map(movedModelAddresses)).toEqual([[NEW]]);
    expect(addressAndKey(b)).toEqual([OLD, `key of ${OLD}`]);
  }

  b.device.faults = ({ name, path }) =>
    name === "move" && path.endsWith("model.json") ? fault : undefined;
  await Promise.race([b.sync(TAKE_MOVE), b.device.death]);
  b.device.faults = NO_FAULTS;
  const restarted = await b.restart();
  expect(addressAndKey(restarted)).toEqual(expected);

  // A key that a kill has cost is a conflict, and is never deleted on the other device.
  await restarted.sync();
  const { issues } = await restarted.sync(expected[1] ? TAKE_MOVE : {});
  expect(issues.map(({ reason }) => reason)).toEqual(expected[1] ? [] : ["conflict"]);
  await a.sync();
  expect(addressAndKey(a)).toEqual([NEW, `key of ${NEW}`]);
});

test("an initialisation names the models that it leads to another address, and keeps no key of the old one", async () => {
  const { a, b } = await startSyncApps();
  await a.write("short", "雨夜", "雨。");
  await saveModelAt(a, OLD);
  await a.sync();
  await b.sync();
  expect((await b.previewOf(a)).movedModels).toBeUndefined();

  // Moved there, without a key; then here, which the initialisation would take back.
  const keyless = { ...providerPreset("ollama"), baseUrl: NEW };
  doneValue(await a.state.saveModel(modelConfig("own", keyless)));
  doneValue(await a.state.saveModel(modelConfig("another", { baseUrl: NEW }), "sk"));
  await a.sync();
  const moved = [{ title: "own", address: NEW }];
  const { token, movedModels } = await b.previewOf(a);
  expect(movedModels).toEqual(moved);
  await saveModelAt(b, NEW);
  const confirmed = b.request({ operation: "initialize", token });
  await expect(confirmed).rejects.toThrow("本机数据已变化，请重新下载预览后确认。");
  expect((await b.previewOf(a)).movedModels).toBeUndefined();
  await saveModelAt(b, "https://third.cn");
  expect((await b.previewOf(a)).movedModels).toEqual(moved);

  await b.initializeFrom(a);
  expect(addressAndKey(b)).toEqual([NEW, undefined]);
});

test("an initialisation keeps a key that was renewed here, also when it fails", async () => {
  const { a, b } = await startSyncApps();
  await a.write("short", "雨夜", "雨。");
  const saveKey = async (app: SyncApp, id: string, key: string) =>
    doneValue(await app.state.saveModel(modelConfig(id, { baseUrl: OLD }), key));
  const keysOf = ({ device }: SyncApp) =>
    ["here", "there", "both"].map((id) => device.disk.secrets.get(apiKeySecureStoreKey(id)));
  for (const id of ["here", "there", "both", "gone"]) await saveKey(a, id, "sk-old");
  for (const app of [a, b]) await app.sync();
  for (const id of ["there", "both"]) await saveKey(a, id, "sk-a");
  doneValue(await a.state.deleteModel("gone"));
  await a.sync();
  const { token } = await b.previewOf(a);
  for (const id of ["here", "both"]) await saveKey(b, id, "sk-b"); // while the preview is open

  b.device.faults = (call) => (call.path.includes("model.json") ? undefined : FULL_DISK(call));
  await expect(b.request({ operation: "initialize", token })).rejects.toThrow();
  b.device.faults = NO_FAULTS;
  const [here, , both] = keysOf(b);
  expect([here, both]).toEqual(["sk-b", "sk-b"]);
  await b.initializeFrom(a);
  expect(keysOf(b)).toEqual(["sk-b", "sk-a", "sk-b"]);

  // The next sync uploads the one, and asks about the other, and about the one that is deleted there.
  expect((await b.sync()).issues.map(({ key, reason }) => [key, reason]).sort()).toEqual([
    ["model-config:both", "conflict"],
    ["model-config:gone", "delete"],
  ]);
  await a.sync();
  expect(keysOf(a)).toEqual(["sk-b", "sk-a", "sk-a"]);
});

describe("a device that has lost", () => {
  const MODELS = `${WORKSPACE_ROOT_DIRECTORY}/model.json`;

  async function syncedModel() {
    const { a, b } = await startSyncApps();
    await a.write("short", "雨夜", "雨。");
    await saveModelAt(a, OLD);
    await a.sync();
    await b.sync();
    return { a, b };
  }

  test.each([
    ["damaged", async ({ device }: SyncApp) => device.platform.files.writeText(MODELS, "{")],
    ["missing", async ({ device }: SyncApp) => device.platform.files.delete(MODELS)],
  ])("its model settings, now %s, gets them back and deletes none elsewhere", async (_, lose) => {
    const { a, b } = await syncedModel();
    await lose(a);
    const restarted = await a.restart();
    expect(addressAndKey(restarted)[0]).toBeUndefined();
    await restarted.sync({ direction: "upload" });
    expect((await b.sync()).issues).toEqual([]);
    expect((await restarted.sync({ direction: "download" })).issues).toEqual([]);
    for (const app of [restarted, b]) expect(addressAndKey(app)).toEqual([OLD, `key of ${OLD}`]);
  });

  test("the sight of a key for a while syncs the rest, and says which model waits", async () => {
    const { a, b } = await syncedModel();
    const entry = apiKeySecureStoreKey("own");
    const { secrets } = a.device.platform;
    const { get } = secrets;
    const locked = vi.spyOn(secrets, "get").mockImplementation(async (name) => {
      if (name === entry) throw new Error("locked");
      return get(name);
    });
    await a.write("short", "雪夜", "雪。");
    expect((await a.sync()).issues).toMatchObject([
      { key: "model-config:own", message: expect.stringContaining("请重新填写") },
    ]);
    expect((await b.sync()).issues).toEqual([]);
    expect(b.titles.toSorted()).toEqual(["雨夜", "雪夜"]);
    locked.mockRestore();
    expect((await a.sync()).issues).toEqual([]);
    for (const app of [a, b]) expect(addressAndKey(app)).toEqual([OLD, `key of ${OLD}`]);
  });

  test("its secure store gets its keys back", async () => {
    const { a, b } = await syncedModel();
    const { secrets } = a.device.disk;
    for (const name of [...secrets.keys()]) if (!name.includes("password")) secrets.delete(name);
    const restarted = await a.restart();
    expect(addressAndKey(restarted)).toEqual([OLD, undefined]);
    await restarted.sync({ direction: "upload" });
    expect((await restarted.sync({ direction: "download" })).issues).toEqual([]);
    await b.sync();
    for (const app of [restarted, b]) expect(addressAndKey(app)).toEqual([OLD, `key of ${OLD}`]);
  });
});
