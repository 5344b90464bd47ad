import { inspect } from "node:util";
import { expect, test } from "vitest";
import { composeWebSearch } from "@/application/compose-web-search";
import type { WebSearchProfileInput } from "@/domain/web-search/settings";
import { memoryPlatform } from "@/platform/memory/platform";
import { SecureKeyStore } from "@/storage/models/key-store";
import { modelConfig } from "../../../tests/support/models/configs";
import { appStorageOn } from "../../../tests/support/storage/workspace";
import type { WebSearchSettingsService } from "./settings-service";

type Change = (service: WebSearchSettingsService) => Promise<unknown>;

const save =
  (profile: Partial<WebSearchProfileInput>, perRunCallLimit = 5): Change =>
  (service) =>
    service.saveSettings({
      enabled: true,
      activeProviderId: "deepseek",
      perRunCallLimit,
      profiles: [{ providerId: "deepseek", maxResults: 8, ...profile }],
    });

/** With a saved key and a model that can lend one. One call of the files or the key store can fail. */
async function start() {
  const fault = { callsLeft: Number.POSITIVE_INFINITY, afterItsEffect: false };
  const failing = <Target extends object>(target: Target, quotesKey: boolean) =>
    new Proxy(target, {
      get:
        (_, method) =>
        async (...args: unknown[]) => {
          const call = () => Reflect.get<object, PropertyKey>(target, method).apply(target, args);
          if (--fault.callsLeft !== 0) return call();
          if (fault.afterItsEffect) await call();
          throw new Error(quotesKey ? `Failed: ${args}` : "The disk failed.");
        },
    });
  const sound = memoryPlatform();
  await sound.claimWorkspace();
  const device = {
    ...sound,
    files: failing(sound.files, false),
    secrets: failing(sound.secrets, true),
  };
  const storage = appStorageOn(device);
  const model = modelConfig("m", { provider: "deepseek", baseUrl: "https://api.deepseek.com" });
  const settings = await storage.legacy.readModelSettings();
  await storage.legacy.saveModelSettings({ ...settings, models: [model], defaultModelId: "m" });
  const modelKeys = new SecureKeyStore(device.secrets);
  await modelKeys.setApiKey("m", "sk-model");
  const service = composeWebSearch(device, storage, modelKeys).webSearch;
  await save({ apiKey: "sk-old" }, 20)(service);
  const stored = async () => [await service.getSettings(), await service.resolveRuntime()];
  return { service, fault, stored };
}

test.each<[string, Change]>([
  ["replacing the key", save({ apiKey: "sk-new" })],
  ["clearing the key", save({ clearApiKey: true })],
  ["importing a key", (service) => service.importKey("deepseek", "m")],
  ["switching off", (service) => service.setEnabled(false)],
])("%s changes key and file together or not at all, whichever call fails", async (_, change) => {
  const reference = await start();
  const before = await reference.stored();
  reference.fault.callsLeft = 1000;
  await change(reference.service);
  const calls = 1000 - reference.fault.callsLeft;
  const withoutTimes = (value: unknown) => JSON.stringify(value).replace(/\d{4}-[\d\-T:.]+Z/g, "");
  const after = withoutTimes(await reference.stored());

  for (const afterItsEffect of [false, true]) {
    for (let call = 1; call <= calls; call++) {
      const { service, fault, stored } = await start();
      Object.assign(fault, { callsLeft: call, afterItsEffect });
      const failure = await change(service).then(
        () => undefined,
        (cause) => inspect(cause, { depth: null }),
      );
      const expected = failure ? withoutTimes(before) : after;
      expect(withoutTimes(await stored()), `call ${call}, ${failure}`).toBe(expected);
      expect(failure ?? "").not.toContain("sk-");
    }
  }
});
