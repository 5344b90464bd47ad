import { expect, test } from "vitest";
import type { CustomModelConfig } from "@/domain/models/settings";
import { migrateLegacyModel } from "@/domain/models/settings-migration";
import { toSyncModelConfig } from "@/domain/standalone/sync-models";
import { parseSyncModelEntry, syncedModelOf, syncModelConfigItem } from "./item";

const MODEL: CustomModelConfig = migrateLegacyModel({
  id: "model-1",
  label: "我的模型",
  modelId: "chat",
  baseUrl: "https://example.com/v1",
});
const managed = { source: "free", enabled: true, available: true } as const;

test("a model arrives as it was sent, with its key if it has one", () => {
  const model = toSyncModelConfig({ ...MODEL, label: " 我的模型 " });
  expect(model).toEqual(MODEL);
  expect(Object.keys(syncModelConfigItem(model).files)).toEqual(["quillmere.json"]);
  expect(parseSyncModelEntry(syncModelConfigItem(model))).toEqual({ model });

  const withKey = syncModelConfigItem(model, "key");
  expect(withKey).toMatchObject({ kind: "model-config", id: "model-1", title: "我的模型" });
  expect(withKey.files["secret.json"]).toBe(
    '{"apiKey":"key","kind":"quillmere.model-secret","schemaVersion":1}',
  );
  expect(parseSyncModelEntry(withKey)).toEqual({ model, apiKey: "key" });
});

test.each([
  [{ contextWindow: 8192 }, "上下文窗口与最大输出必须同时设置"],
  [{ contextWindow: 8192, maxTokens: 8193 }, "maxTokens: 最大输出不能超过上下文窗口"],
  [{ contextWindow: 512, maxTokens: 100 }, "contextWindow"],
  [{ baseUrl: "ftp://example.com" }, "模型配置不一致"],
  [{ id: "quillmere-free-a", managed }, "id"],
])("%o stays on its device", (change, reason) => {
  const model = { ...MODEL, ...change };
  expect(syncedModelOf(model)).toBeNull();
  expect(() => toSyncModelConfig(model)).toThrow(reason);
});

test("items that are no model are refused", () => {
  const item = syncModelConfigItem(toSyncModelConfig(MODEL), "key");
  for (const wrong of [
    { ...item, kind: "book" } as const,
    { ...item, id: "other" },
    { ...item, files: { ...item.files, "more.md": "" } },
    { ...item, files: {} },
  ]) {
    expect(() => parseSyncModelEntry(wrong)).toThrow("模型配置格式不受支持。");
  }
});
