import type { ModelService } from "@/domain/models/providers";
import { modelRequiresApiKey, PLACEHOLDER_API_KEY } from "@/domain/models/readiness";
import type { RemoteModel } from "@/domain/models/remote-list";
import type { ModelDraft } from "./draft";
import { type ModelDraftValidation, validateModelDraft } from "./validation";

/** What the editor holds when the author tests, saves or asks for the provider's models. */
export interface EditorInput {
  readonly draft: ModelDraft;
  readonly typedKey: string;
  readonly savedKeyApplies: boolean;
  /** Null while no remote list is shown. */
  readonly tickedModels: readonly RemoteModel[] | null;
}

/** Stricter than `sameModelService`: even an added "/" asks for the key again. */
export function isServiceUnchanged(before: ModelService, after: ModelService): boolean {
  return (
    before.provider === after.provider &&
    before.api === after.api &&
    before.baseUrl.trim() === after.baseUrl.trim()
  );
}

export function missingListingInput(
  draft: ModelDraft,
  typedKey: string,
  savedKeyApplies: boolean,
): string | null {
  const lacksKey = isKeyMissing(draft, typedKey, savedKeyApplies);
  if (draft.baseUrl.trim() !== "") return lacksKey ? "请先填写 API Key，再拉取可用模型。" : null;
  return lacksKey
    ? "请先填写 API 地址和 API Key，再拉取可用模型。"
    : "请先填写 API 地址，再拉取可用模型。";
}

/** The configuration to test or save. Of several ticked models it names the first. */
export function prepareModelConfig(input: EditorInput): ModelDraftValidation {
  const { draft, typedKey, savedKeyApplies, tickedModels } = input;
  if (tickedModels?.length === 0) return { error: "请至少选择一个要保存的模型。" };
  const result = validateModelDraft({ ...draft, modelId: tickedModels?.[0]?.id ?? draft.modelId });
  if ("error" in result || !isKeyMissing(draft, typedKey, savedKeyApplies)) return result;
  return { error: "请为当前服务填写 API Key。" };
}

/**
 * The key for a test or a listing. Given none, the service sends the saved key, which must never
 * reach another provider or address than the one it was saved for.
 */
export function requestApiKey({ typedKey, savedKeyApplies }: EditorInput): string | undefined {
  return typedKey.trim() || (savedKeyApplies ? undefined : PLACEHOLDER_API_KEY);
}

function isKeyMissing(draft: ModelDraft, typedKey: string, savedKeyApplies: boolean): boolean {
  return modelRequiresApiKey(draft.provider) && typedKey.trim() === "" && !savedKeyApplies;
}
