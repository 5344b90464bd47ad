import { beforeEach, expect, test, vi } from "vitest";
import { providerPreset } from "@/domain/models/providers";
import { memoryPlatform } from "@/platform/memory/platform";
import type { SecretStore } from "@/platform/platform";
import { SecureKeyStore } from "@/storage/models/key-store";
import { batchOf, modelConfig, settingsWith } from "../../../tests/support/models/configs";
import { ModelSettingsService } from "./settings-service";

const FREE = modelConfig("quillmere-free-1", {
  managed: { source: "free", enabled: true, available: true },
});
const SETTINGS = settingsWith(modelConfig("a"), FREE);
const MOVED = modelConfig("a", { baseUrl: "https://elsewhere.test" });
const OLLAMA = modelConfig("a", providerPreset("ollama"));

let secrets: SecretStore;
let keys: SecureKeyStore;
let service: ModelSettingsService;
let sentKeys: string[];
const saveModelSettings = vi.fn<() => Promise<void>>();

beforeEach(async () => {
  secrets = memoryPlatform().secrets;
  keys = new SecureKeyStore(secrets);
  await keys.setApiKey("a", "old");
  sentKeys = [];
  saveModelSettings.mockReset().mockResolvedValue();
  service = new ModelSettingsService({
    repository: { saveModelSettings },
    keys,
    testConnection: async (_, key) => void sentKeys.push(key),
    remoteModels: {
      async list({ apiKey }) {
        sentKeys.push(apiKey);
        return [];
      },
    },
  });
});

test.each([
  ["a typed key replaces the saved one", modelConfig("a"), " new ", "new"],
  ["blanks are no key", modelConfig("a"), " ", "old"],
  ["another wire API keeps the key", modelConfig("a", { api: "openai-responses" }), "", "old"],
  ["another service does not get the key", OLLAMA, "", null],
])("%s", async (_, config, typed, stored) => {
  const { credentialConfigured } = await service.save(SETTINGS, config, typed);
  expect([await keys.getApiKey("a"), credentialConfigured]).toEqual([stored, stored !== null]);
});

test.each<[string, () => Promise<unknown>]>([
  ["请为该模型填写 API Key。", () => service.save(SETTINGS, MOVED)],
  ["请为当前服务填写 API Key。", () => service.save(SETTINGS, MOVED, "", batchOf("x"))],
  ["请至少选择一个要保存的模型。", () => service.save(SETTINGS, MOVED, "new", [])],
  ["请填写 API 地址。", () => service.save(SETTINGS, modelConfig("a", { baseUrl: " / " }), "new")],
  ["请在对应的免费模型或官方小站页面管理这个模型。", () => service.save(SETTINGS, FREE, "new")],
  ["请在对应的免费模型或官方小站页面停用这个模型。", () => service.delete(SETTINGS, FREE.id)],
  ["默认模型必须存在", () => service.setDefault(SETTINGS, "gone")],
  ["请先填写或保存 API Key。", () => service.test(modelConfig("b"))],
])("nothing is written or sent with the refusal %s", async (message, operation) => {
  await expect(operation()).rejects.toThrow(message);
  expect([await keys.getApiKey("a"), sentKeys]).toEqual(["old", []]);
  expect(saveModelSettings).not.toHaveBeenCalled();
});

test("a batch shares the key of the model being edited", async () => {
  const { credentials } = await service.save(SETTINGS, modelConfig("a"), "", batchOf("a", "y"));
  expect(credentials).toEqual({ a: true, "new-y": true });
  expect(await keys.getApiKey("new-y")).toBe("old");
});

test("a batch that can't restore one key restores the others and says so", async () => {
  const cause = new Error("full");
  saveModelSettings.mockRejectedValue(cause);
  vi.spyOn(secrets, "delete").mockRejectedValueOnce(new Error("locked"));
  await expect(
    service.save(SETTINGS, modelConfig("a"), "new", batchOf("a", "x", "y")),
  ).rejects.toMatchObject({ message: "模型密钥恢复失败，请重新添加密钥后重试。", cause });
  expect([await keys.getApiKey("a"), await keys.getApiKey("new-x")]).toEqual(["old", null]);
});

test("a key that can't be read can be replaced and deleted, and survives a failed attempt", async () => {
  const { get } = secrets;
  const entry = () => get("quillmere.model-api-key.v1.a");
  vi.spyOn(secrets, "get").mockRejectedValue(new Error("locked"));
  vi.spyOn(secrets, "set").mockRejectedValueOnce(new Error("locked"));
  await expect(service.save(SETTINGS, modelConfig("a"))).rejects.toThrow("无法读取系统安全区");
  await expect(service.save(SETTINGS, modelConfig("a"), "new")).rejects.toThrow(
    "无法将 API Key 保存",
  );
  expect(await entry()).toBe("old");
  await service.save(SETTINGS, modelConfig("a"), "new");
  expect(await entry()).toBe("new");
  const batch = batchOf("a", "x");
  await expect(service.save(SETTINGS, modelConfig("a"), "", batch)).rejects.toThrow("请重新填写");
  saveModelSettings.mockRejectedValueOnce(new Error("full"));
  await expect(service.save(SETTINGS, modelConfig("a"), "newer", batch)).rejects.toThrow("已保留");
  expect(await entry()).toBe("newer");
  saveModelSettings.mockRejectedValueOnce(new Error("full"));
  await expect(service.save(SETTINGS, modelConfig("a"), "again")).rejects.toThrow("full");
  expect(await entry()).toBe("again");
  await service.save(SETTINGS, modelConfig("a"), "newest", batch);
  expect(await entry()).toBe("newest");
  saveModelSettings.mockRejectedValueOnce(new Error("full"));
  await expect(service.save(SETTINGS, MOVED, "moved", batch)).rejects.toThrow("请重新添加密钥");
  await service.delete(SETTINGS, "a");
  expect(await entry()).toBeNull();
});

test("tests and listings send the typed key, else the saved one", async () => {
  const request = { ...providerPreset("deepseek"), modelConfigId: "a" };
  await service.test(modelConfig("a"), " typed ");
  await service.test(modelConfig("a"));
  await service.test({ ...OLLAMA, id: "b" });
  await service.listRemote(request, " typed ");
  await service.listRemote(request);
  expect(sentKeys).toEqual(["typed", "old", "", "typed", "old"]);
});
