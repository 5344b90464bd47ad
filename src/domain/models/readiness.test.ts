/*
 * Checks when a model can start a run, how its key is described, and that the provider presets and
 * level labels hold up.
 */
import { expect, test } from "vitest";
import { modelConfig } from "../../../tests/support/models/configs";
import { findCustomThinkingLevel, thinkingLabel } from "./options";
import { MODEL_PROVIDERS, providerPreset } from "./providers";
import { isModelReady, modelCredentialLabel } from "./readiness";
import type { CustomModelConfig } from "./settings";
import { normalizeModelConfig } from "./settings-changes";

// The first row shows that the unchanged configuration is ready once it has a key, so each later
// row fails or passes by its own change. In the last one, `retired` outweighs both `enabled` and
// `available`.
test.each<[Partial<CustomModelConfig>, boolean, boolean]>([
  [{}, true, true],
  [{}, false, false],
  [{ provider: " Ollama " }, false, true],
  [{ baseUrl: " " }, true, false],
  [{ modelId: "" }, true, false],
  [{ managed: { source: "free", enabled: true, available: true, retired: true } }, true, false],
])("a model with %j, key saved %s, is ready: %s", (changes, hasKey, isReady) => {
  expect(isModelReady(modelConfig("a", changes), hasKey)).toBe(isReady);
});

test("a missing key is only called missing where one is needed", () => {
  expect(modelCredentialLabel("OLLAMA", false)).toBe("无需 API Key");
  expect(modelCredentialLabel("ollama", true)).toBe("密钥已配置");
  expect(modelCredentialLabel("", false)).toBe("缺少 API Key");
});

test("every preset is saved as it stands, and an unknown provider has no address", () => {
  for (const { value } of MODEL_PROVIDERS) {
    // Equality means that the presets are already in normalized form. "custom" is among them, so
    // an empty address must survive as well.
    const config = modelConfig("a", providerPreset(value));
    expect(normalizeModelConfig(config)).toEqual(config);
  }
  expect(providerPreset("Ollama")).toEqual({
    provider: "Ollama",
    api: "openai-completions",
    baseUrl: "",
  });
});

test("a provider's own thinking level is found and labelled", () => {
  expect(findCustomThinkingLevel(["low", "turbo", "fast"])).toBe("turbo");
  // "constructor" is a name that plain objects inherit, so it shows that labels aren't looked up
  // blindly.
  expect(["high", "constructor"].map(thinkingLabel)).toEqual(["深度", "自定义（constructor）"]);
});
