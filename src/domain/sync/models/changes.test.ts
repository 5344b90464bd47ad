/*
 * Tests how a batch of synced model changes is applied to this device's settings, or refused as a
 * whole by an error.
 */
import { expect, test } from "vitest";
import { type CustomModelConfig, DEFAULT_MODEL_SETTINGS } from "@/domain/models/settings";
import { toSyncModelConfig } from "@/domain/standalone/sync-models";
import { modelConfig } from "../../../../tests/support/models/configs";
import { applySyncedModelChanges, type SyncModelChange } from "./changes";

const entry = (id: string, label = id) => ({
  model: toSyncModelConfig(modelConfig(id, { label })),
});
const settingsOf = (models: readonly CustomModelConfig[]) => ({
  ...DEFAULT_MODEL_SETTINGS,
  models,
  defaultModelId: models[0]?.id ?? "",
});
const own = ["a", "b", "c"].map((id) => entry(id).model);

test("models are replaced in place, added and deleted, with their keys and the default", () => {
  const { settings, keys } = applySyncedModelChanges(
    settingsOf(own),
    [
      { id: "a", expected: entry("a"), next: null },
      { id: "b", expected: { ...entry("b"), apiKey: "old" }, next: entry("b", "新") },
      { id: "d", expected: null, next: { ...entry("d"), apiKey: "new" } },
    ],
    new Map([["b", "old"]]),
  );
  expect(settings.models.map(({ label }) => label)).toEqual(["新", "c", "d"]);
  // The default was `a`, which the batch deletes, so it passes to the first model that remains.
  expect(settings.defaultModelId).toBe("b");
  // Null means that a key is to be deleted: `a` is gone, and the new `b` comes without one. `c`
  // had no change and is absent.
  expect(Object.fromEntries(keys)).toEqual({ a: null, b: null, d: "new" });
});

// The first three rows fail on `expected`: another label, a key this device lacks, and null though
// the model exists. The last leaves `expected` out, which skips that check, and would make 101
// models where 100 are allowed.
test.each<[string, readonly CustomModelConfig[], SyncModelChange]>([
  ["已在本机修改", own, { id: "a", expected: entry("a", "旧"), next: null }],
  ["已在本机修改", own, { id: "a", expected: { ...entry("a"), apiKey: "old" }, next: null }],
  ["已在本机修改", own, { id: "a", expected: null, next: entry("a") }],
  [
    "数量已达上限",
    Array.from({ length: 100 }, (_, at) => modelConfig(`m${at}`)),
    { id: "a", next: entry("a") },
  ],
])("a change is refused with %s", (message, models, change) => {
  expect(() => applySyncedModelChanges(settingsOf(models), [change])).toThrow(message);
});
