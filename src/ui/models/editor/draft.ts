/*
 * Keeps the editor's form state as one immutable value and defines the changes to it. A change
 * returns a new draft and leaves its argument alone, so callers can detect edits by comparing
 * references. The thinking levels live in two places, the ticked built-in ones and a free text,
 * and `offeredLevels` joins them into the list that the mode and toggle functions choose a default
 * from.
 */
import * as v from "valibot";
import { findCustomThinkingLevel } from "@/domain/models/options";
import { MODEL_PROVIDER_OPTIONS, providerPreset } from "@/domain/models/providers";
import {
  BUILT_IN_REASONING_LEVELS,
  type BuiltInReasoningLevel,
  type CustomModelConfig,
  isBuiltInReasoningLevel,
  reasoningLevelSchema,
  type WireApi,
} from "@/domain/models/settings";

/** The form state of one configuration. Texts are as typed until the draft is validated. */
export interface ModelDraft
  extends Pick<
    CustomModelConfig,
    "contextWindow" | "maxTokens" | "requestModelId" | "supportsDeveloperRole"
  > {
  readonly id: string;
  readonly label: string;
  readonly provider: string;
  readonly modelId: string;
  /** The model for which `requestModelId` holds. */
  readonly storedModelId: string;
  readonly api: WireApi;
  readonly baseUrl: string;
  /** Empty for automatic. */
  readonly toolSchemaProfile: "" | "native" | "portable";
  readonly reasoning: boolean;
  readonly defaultThinkingLevel: string;
  readonly thinkingLevelOptions: readonly BuiltInReasoningLevel[];
  /**
   * Raw text that may be unusable; `usableCustomLevel` decides whether it counts as a level.
   */
  readonly customThinkingLevel: string;
  readonly temperatureOptions: readonly [string, string, string];
}

/** What every group of the editor's fields takes. */
export interface DraftFieldsProps {
  readonly draft: ModelDraft;
  readonly busy: boolean;
  readonly onChange: (draft: ModelDraft) => void;
}

/**
 * Preferred when thinking mode is switched on, and the last resort when no other level is left.
 */
const FALLBACK_LEVEL = "medium";

/**
 * Splits the stored levels into ticks and a custom text, and turns the temperatures into text for
 * the inputs. `managed` is taken out because a draft doesn't carry it. `storedModelId` starts
 * equal to `modelId` and keeps its value when that one is edited.
 */
export function createModelDraft({ managed: _, ...model }: CustomModelConfig): ModelDraft {
  const [first, second, third] = model.temperatureOptions;
  return {
    ...model,
    storedModelId: model.modelId,
    toolSchemaProfile: model.toolSchemaProfile ?? "",
    thinkingLevelOptions: model.thinkingLevelOptions.filter(isBuiltInReasoningLevel),
    customThinkingLevel: findCustomThinkingLevel(model.thinkingLevelOptions),
    temperatureOptions: [String(first), String(second), String(third)],
  };
}

/** A built-in provider brings its API and address. A custom one is only a name. */
export function chooseProvider(draft: ModelDraft, provider: string): ModelDraft {
  // A model id belongs to the service it came from, so a preset empties it. This also happens when
  // the current built-in provider is chosen again.
  const isBuiltIn = MODEL_PROVIDER_OPTIONS.some(({ value }) => value === provider);
  return isBuiltIn
    ? { ...draft, ...providerPreset(provider), modelId: "" }
    : { ...draft, provider };
}

export function chooseApi(draft: ModelDraft, api: WireApi): ModelDraft {
  return { ...draft, api, modelId: "" };
}

export function setMode(draft: ModelDraft, mode: "reasoning" | "temperature"): ModelDraft {
  if (mode === "temperature") return { ...draft, reasoning: false, defaultThinkingLevel: "off" };
  // Taken before the fallback tick is added. If nothing is offered, "medium" becomes both the one
  // tick and the default. With high and max offered, the default is "high".
  const offered = offeredLevels(draft);
  return {
    ...draft,
    reasoning: true,
    thinkingLevelOptions: offered.length === 0 ? [FALLBACK_LEVEL] : draft.thinkingLevelOptions,
    defaultThinkingLevel: offeredOrFirst(FALLBACK_LEVEL, offered),
  };
}

/** Null when the level is the last one offered, which has to stay. */
export function toggleThinkingLevel(
  draft: ModelDraft,
  level: BuiltInReasoningLevel,
): ModelDraft | null {
  // Unticking filters the existing list, while ticking rebuilds it in the built-in order: max,
  // medium plus low gives low, medium, max.
  const ticked = draft.thinkingLevelOptions;
  const thinkingLevelOptions = ticked.includes(level)
    ? ticked.filter((other) => other !== level)
    : BUILT_IN_REASONING_LEVELS.filter((other) => other === level || ticked.includes(other));
  // The custom level counts here, so the last built-in tick may go while the custom text is
  // usable.
  const offered = offeredLevels({ ...draft, thinkingLevelOptions });
  if (offered.length === 0) return null;
  const defaultThinkingLevel = offeredOrFirst(draft.defaultThinkingLevel, offered);
  return { ...draft, thinkingLevelOptions, defaultThinkingLevel };
}

/** While the custom level is the default, the default follows its text. */
export function typeCustomThinkingLevel(draft: ModelDraft, text: string): ModelDraft {
  // The test below must read the old text, since the default still holds that one. It trims
  // because the default is stored without outer spaces. From a default "ultra", the text "ultra2 "
  // gives "ultra2", and an empty text gives the first ticked level.
  const typed = { ...draft, customThinkingLevel: text };
  if (draft.customThinkingLevel.trim() !== draft.defaultThinkingLevel) return typed;
  const defaultThinkingLevel =
    usableCustomLevel(text) ?? draft.thinkingLevelOptions[0] ?? FALLBACK_LEVEL;
  return { ...typed, defaultThinkingLevel };
}

export function typeTemperature(draft: ModelDraft, index: 0 | 1 | 2, text: string): ModelDraft {
  // Copied first, because the draft's tuple is readonly and may be shared with an earlier draft.
  // The text is not parsed, so a half-typed "0." survives.
  const temperatureOptions: [string, string, string] = [...draft.temperatureOptions];
  temperatureOptions[index] = text;
  return { ...draft, temperatureOptions };
}

/** The choices for the default level, and the levels that are stored. */
export function offeredLevels(draft: ModelDraft): readonly string[] {
  // The custom level goes last, so a default that falls back to the first entry prefers a built-in
  // one.
  const custom = usableCustomLevel(draft.customThinkingLevel);
  return custom === null ? draft.thinkingLevelOptions : [...draft.thinkingLevelOptions, custom];
}

export function usableCustomLevel(text: string): string | null {
  // " ultra " yields "ultra", while "a b" yields null. A built-in name yields null too, or it
  // could be offered twice.
  const level = text.trim();
  return v.is(reasoningLevelSchema, level) && !isBuiltInReasoningLevel(level) ? level : null;
}

function offeredOrFirst(level: string, offered: readonly string[]): string {
  return offered.includes(level) ? level : (offered[0] ?? FALLBACK_LEVEL);
}
