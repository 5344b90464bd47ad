/*
 * Checks what the editor demands before it lists, tests or saves models: which message appears for
 * missing input, in which order the checks run, and which key a request carries. The later two
 * tests lay their changes over one shared input, so each case shows only what it varies.
 */
import { expect, test } from "vitest";
import { modelConfig } from "../../../../tests/support/models/configs";
import { createModelDraft } from "./draft";
import {
  type EditorInput,
  missingListingInput,
  prepareModelConfig,
  requestApiKey,
} from "./submission";

const DRAFT = createModelDraft(modelConfig("a", { label: "" }));
/**
 * Unchanged, this input fails on the key alone: the typed space trims to nothing and no saved key
 * applies.
 */
const INPUT: EditorInput = {
  draft: DRAFT,
  typedKey: " ",
  savedKeyApplies: false,
  tickedModels: null,
};
/**
 * A provider that needs no key, so a blank one is no error for it.
 */
const OLLAMA = { ...DRAFT, provider: "ollama" };

test.each([
  [{ ...DRAFT, baseUrl: " " }, " ", false, "请先填写 API 地址和 API Key，再拉取可用模型。"],
  [{ ...OLLAMA, baseUrl: "" }, "", false, "请先填写 API 地址，再拉取可用模型。"],
  [DRAFT, "", false, "请先填写 API Key，再拉取可用模型。"],
  [DRAFT, "", true, null],
  [DRAFT, "sk", false, null],
])("a listing needs an address and a key (%#)", (draft, typedKey, savedKeyApplies, message) => {
  expect(missingListingInput(draft, typedKey, savedKeyApplies)).toBe(message);
});

test.each<[Partial<EditorInput>, object]>([
  [{ tickedModels: [] }, { error: "请至少选择一个要保存的模型。" }],
  [{ draft: { ...DRAFT, modelId: "" } }, { error: "Model ID 不能为空。" }],
  [{}, { error: "请为当前服务填写 API Key。" }],
  [{ draft: OLLAMA }, { config: { modelId: "a" } }],
  [{ typedKey: "sk", tickedModels: [{ id: "x" }, { id: "y" }] }, { config: { modelId: "x" } }],
])("testing and saving check ticks, then fields, then the key (%#)", (input, expected) => {
  expect(prepareModelConfig({ ...INPUT, ...input })).toMatchObject(expected);
});

test("a request falls back to the saved key only for the service it was saved for", () => {
  expect(requestApiKey({ ...INPUT, typedKey: " sk ", savedKeyApplies: true })).toBe("sk");
  expect(requestApiKey({ ...INPUT, savedKeyApplies: true })).toBeUndefined();
  // With neither a typed nor an applicable saved key, the placeholder is sent.
  expect(requestApiKey({ ...INPUT, draft: OLLAMA })).toBe("ollama");
});
