import { expect, test } from "vitest";
import { apiKeySecureStoreKey } from "@/storage/models/key-store";
import { doneValue } from "../../../tests/support/apps/outcome";
import { type CallFault, NO_FAULTS } from "../../../tests/support/disk/faulty-device";
import { modelConfig } from "../../../tests/support/models/configs";
import { type SyncApp, startSyncApps } from "../../../tests/support/sync/apps";

const [OLD, NEW] = ["https://old.cn", "https://new.cn"];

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

  b.device.faults = ({ name, path }) =>
    name === "move" && path.endsWith("model.json") ? fault : undefined;
  await Promise.race([b.sync(), b.device.death]);
  b.device.faults = NO_FAULTS;
  const restarted = await b.restart();
  expect(addressAndKey(restarted)).toEqual(expected);

  // A key that a kill has cost is a conflict, and is never deleted on the other device.
  const { issues } = await restarted.sync();
  expect(issues.map(({ reason }) => reason)).toEqual(expected[1] ? [] : ["conflict"]);
  await a.sync();
  expect(addressAndKey(a)).toEqual([NEW, `key of ${NEW}`]);
});
