/*
 * Defines what new works start with, as schemas that check such defaults and as functions that
 * build the initial ones. The workspace schema joins a set for short stories, one for scripts and
 * one for novels, the first two sharing a schema. Lists of entries report their own repeats
 * through reportRepeatedEntries, and the limit that spans stages and characters is checked one
 * level up, where both lists are at hand.
 */
import * as v from "valibot";
import {
  MAX_BOOK_CHARACTER_DOCUMENTS,
  MAX_BOOK_PLOT_STAGES,
  PLOT_STAGE_DESCRIPTION_MAX_LENGTH,
} from "@/domain/books/manifest";
import {
  DEFAULT_BOOK_PLOT_STAGES,
  isDefaultNewBookPlotStageEnabled,
} from "@/domain/books/plot-stage-templates";
import { areDistinct } from "@/domain/core/lists/distinct";
import { parse, type RecordOf, type ReportIssue, rules } from "@/domain/core/schema";
import {
  DEFAULT_LONG_CHARACTER_TYPES,
  LONG_BUILTIN_CHARACTER_TYPE_IDS,
} from "@/domain/novels/characters";
import {
  DEFAULT_LONG_WORKSPACE_FEATURE_SETTINGS,
  LongWorkspaceFeatureSettingsSchema,
} from "@/domain/novels/worldbuilding";

export const MAX_NOVEL_ENTRIES = 10_000;
export const MAX_IMPORTED_PLOT_STAGE_KEYS = 10_000;

/**
 * A key has 1 to 96 characters and starts with a lowercase letter, so 1a is refused. It isn't
 * trimmed, unlike a title.
 */
const templateKeySchema = v.pipe(v.string(), v.regex(/^[a-z][a-z0-9_-]{0,95}$/, "模板标识无效。"));

/** What every entry of a template has: a key that outlives its title, and the title. */
const templateEntry = {
  key: templateKeySchema,
  title: v.pipe(
    v.string(),
    v.trim(),
    v.nonEmpty("名称不能为空。"),
    v.maxLength(256, "名称最多 256 字。"),
  ),
};

const formatSchema = v.picklist(["text", "list"]);

/** What a new short story or script begins with. */
export const bookCreationDefaultsSchema = v.pipe(
  v.strictObject({
    plotStages: v.pipe(
      v.array(
        v.strictObject({
          ...templateEntry,
          description: v.pipe(
            v.string(),
            v.trim(),
            v.maxLength(
              PLOT_STAGE_DESCRIPTION_MAX_LENGTH,
              `剧情说明最多 ${PLOT_STAGE_DESCRIPTION_MAX_LENGTH} 字。`,
            ),
          ),
          enabled: v.boolean(),
        }),
      ),
      v.minLength(1, "至少保留一个剧情结构项。"),
      v.maxLength(MAX_BOOK_PLOT_STAGES, `剧情结构最多支持 ${MAX_BOOK_PLOT_STAGES} 项。`),
      rules((stages, report) => reportRepeatedEntries(stages, report)),
    ),
    characterStructure: v.strictObject({
      format: formatSchema,
      items: v.pipe(
        v.array(v.strictObject(templateEntry)),
        v.maxLength(MAX_BOOK_CHARACTER_DOCUMENTS),
        rules((items, report) => reportRepeatedEntries(items, report)),
      ),
    }),
  }),
  rules(({ plotStages, characterStructure: { items } }, report) => {
    // An empty list has no enabled stage either, so it gets this issue on top of the one for its
    // minimum length.
    if (!plotStages.some((stage) => stage.enabled)) {
      report(["plotStages"], "至少需要启用一个剧情结构项。");
    }
    // One more for the character text, or the overview of the list.
    if (plotStages.length + items.length + 1 > MAX_BOOK_CHARACTER_DOCUMENTS) {
      // The shared limit is tighter than the item limit alone: with at least one stage and the
      // extra document, at most MAX_BOOK_CHARACTER_DOCUMENTS - 2 items fit. The issue is put on
      // the items, even if the stages take up the room.
      report(
        ["characterStructure", "items"],
        `剧情与人物文档总数不能超过 ${MAX_BOOK_CHARACTER_DOCUMENTS}。`,
      );
    }
  }),
);
export type BookCreationDefaults = RecordOf<typeof bookCreationDefaultsSchema>;

/** What a new novel begins with. */
export const longCreationDefaultsSchema = v.strictObject({
  worldbuilding: v.pipe(
    v.array(v.strictObject({ ...templateEntry, format: formatSchema })),
    v.maxLength(MAX_NOVEL_ENTRIES),
    rules((categories, report) => reportRepeatedEntries(categories, report)),
  ),
  characterTypes: v.pipe(
    v.array(
      v.strictObject({
        ...templateEntry,
        builtinId: v.exactOptional(v.picklist(LONG_BUILTIN_CHARACTER_TYPE_IDS)),
      }),
    ),
    v.minLength(1, "至少需要保留一个人物类型。"),
    v.maxLength(MAX_NOVEL_ENTRIES),
    rules((types, report) => {
      reportRepeatedEntries(types, report);
      // Types without a builtinId drop out here, because flatMap flattens the empty array to
      // nothing; otherwise two custom types would count as a repeated undefined.
      const builtin = types.flatMap(({ builtinId }) => builtinId ?? []);
      if (!areDistinct(builtin)) report([], "内置人物类型不能重复。");
    }),
  ),
  featureSettings: LongWorkspaceFeatureSettingsSchema,
});
export type LongCreationDefaults = RecordOf<typeof longCreationDefaultsSchema>;

const importedKeysSchema = v.pipe(
  v.array(templateKeySchema),
  v.maxLength(MAX_IMPORTED_PLOT_STAGE_KEYS),
);

export const workspaceCreationDefaultsSchema = v.strictObject({
  short: bookCreationDefaultsSchema,
  script: bookCreationDefaultsSchema,
  long: longCreationDefaultsSchema,
  /** Plot stages of synced books that were taken over once, so that a deleted one stays deleted. */
  importedPlotStageKeys: v.exactOptional(
    v.strictObject({ short: importedKeysSchema, script: importedKeysSchema }),
  ),
});
export type WorkspaceCreationDefaults = RecordOf<typeof workspaceCreationDefaultsSchema>;

export function createWorkspaceCreationDefaults(): WorkspaceCreationDefaults {
  // Short and script come from separate calls, so neither shares its lists with the other.
  return {
    short: createBookCreationDefaults(),
    script: createBookCreationDefaults(),
    long: createLongCreationDefaults(),
  };
}

export function createBookCreationDefaults(): BookCreationDefaults {
  return {
    plotStages: DEFAULT_BOOK_PLOT_STAGES.map(({ key, title, description }) => ({
      key,
      title,
      description,
      enabled: isDefaultNewBookPlotStageEnabled(key),
    })),
    characterStructure: { format: "text", items: [] },
  };
}

/**
 * The place in this list becomes the key, world_0 to world_6, so a new title belongs at the end:
 * inserting one earlier would shift the keys of those that follow.
 */
const WORLDBUILDING_TITLES = ["规则", "势力", "地理", "历史", "术语", "境界", "物品"];

export function createLongCreationDefaults(): LongCreationDefaults {
  // Parsing holds the built-in lists to the same rules as edited ones: a repeated title in them
  // throws here instead of reaching a new novel.
  return parse(longCreationDefaultsSchema, {
    worldbuilding: WORLDBUILDING_TITLES.map((title, place) => ({
      key: `world_${place}`,
      title,
      format: "list",
    })),
    characterTypes: DEFAULT_LONG_CHARACTER_TYPES.map(({ id, title }) => ({
      key: id,
      title,
      builtinId: id,
    })),
    featureSettings: DEFAULT_LONG_WORKSPACE_FEATURE_SETTINGS,
  });
}

function reportRepeatedEntries(
  entries: readonly { readonly key: string; readonly title: string }[],
  report: ReportIssue,
): void {
  const keys = new Set<string>();
  const titles = new Set<string>();
  entries.forEach(({ key, title }, place) => {
    // The schemas have trimmed the title by now, so case is the one difference left to remove.
    const caseless = title.toLowerCase();
    // An entry that repeats both a key and a title gets one issue, and a repeated key is reported
    // on the title too.
    if (keys.has(key) || titles.has(caseless)) {
      report([place, "title"], "同类条目的名称和标识不能重复。");
    }
    // A reported entry is recorded as well, so a third one that matches just the second is still
    // caught.
    keys.add(key);
    titles.add(caseless);
  });
}
