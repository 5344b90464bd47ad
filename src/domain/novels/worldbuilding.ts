/*
 * Checks the worldbuilding part of a novel and the layout settings of its workspace with valibot
 * schemas. A category is either a list, with one file per item and an optional overview, or a text
 * held in a single file, and its format decides which schema reads it. Once the shape is right,
 * cross-field rules compare the file ids with those derived from the owning ids and look for
 * repeats within a list.
 */
import * as v from "valibot";
import { seenBefore } from "@/domain/core/lists/distinct";
import { type RecordOf, rules } from "@/domain/core/schema";
import {
  LongMarkdownFileReferenceSchema,
  LongTitleSchema,
  longWorldbuildingFileId,
  longWorldbuildingItemFileId,
  longWorldbuildingOverviewFileId,
} from "./files/long-files";
import {
  LongWorldbuildingCategoryIdSchema,
  LongWorldbuildingItemIdSchema,
  positionSchema,
} from "./long-ids";

const LongWorldbuildingFormatSchema = v.picklist(["list", "text"]);
export type LongWorldbuildingFormat = v.InferOutput<typeof LongWorldbuildingFormatSchema>;

/** Where an editor shows the items of a stage: above, at the right, or in the tree. */
const LongWorldbuildingItemLayoutSchema = v.picklist(["top-tabs", "right-list", "left-tree"]);
export type LongWorldbuildingItemLayout = v.InferOutput<typeof LongWorldbuildingItemLayoutSchema>;

/**
 * A missing layout is filled in as top-tabs, whereas a key that is present with undefined is
 * refused, since exactOptional covers absence alone.
 */
const layoutSchema = v.exactOptional(LongWorldbuildingItemLayoutSchema, "top-tabs");
export const LongWorkspaceFeatureSettingsSchema = v.strictObject({
  worldbuildingItemLayout: layoutSchema,
  characterAndContinuityItemLayout: layoutSchema,
  plotItemLayout: layoutSchema,
});
export type LongWorkspaceFeatureSettings = RecordOf<typeof LongWorkspaceFeatureSettingsSchema>;

/**
 * Spells out what parsing an empty object with the schema gives, so the two must change together.
 */
export const DEFAULT_LONG_WORKSPACE_FEATURE_SETTINGS: LongWorkspaceFeatureSettings = {
  worldbuildingItemLayout: "top-tabs",
  characterAndContinuityItemLayout: "top-tabs",
  plotItemLayout: "top-tabs",
};

const LongWorldbuildingItemSchema = v.pipe(
  v.strictObject({
    id: LongWorldbuildingItemIdSchema,
    title: LongTitleSchema,
    order: positionSchema,
    file: LongMarkdownFileReferenceSchema,
  }),
  rules(({ id, file }, addIssue) => {
    if (file.id !== longWorldbuildingItemFileId(id)) {
      addIssue(["file", "id"], "Worldbuilding item file id must match its stable item id.");
    }
  }),
);

const categoryEntries = {
  id: LongWorldbuildingCategoryIdSchema,
  title: LongTitleSchema,
  order: positionSchema,
};

const LongWorldbuildingListCategorySchema = v.pipe(
  v.strictObject({
    ...categoryEntries,
    format: v.literal("list"),
    contentAuthority: v.literal("files"),
    overview: v.exactOptional(LongMarkdownFileReferenceSchema),
    items: v.pipe(v.array(LongWorldbuildingItemSchema), v.maxLength(10_000)),
  }),
  rules(({ id, overview, items }, addIssue) => {
    if (overview && overview.id !== longWorldbuildingOverviewFileId(id)) {
      addIssue(
        ["overview", "id"],
        "Worldbuilding overview file id must match its stable category id.",
      );
    }
    // These sets start empty for each category, so a repeat is found inside one list but not
    // across two categories.
    const ids = new Set<string>();
    const fileIds = new Set<string>();
    const paths = new Set<string>();
    // The first holder of a value passes and a later one is reported at its own index: if items 0
    // and 2 share an id, the issue lands on items.2.id.
    items.forEach(({ id, file }, i) => {
      if (seenBefore(ids, id)) {
        addIssue(["items", i, "id"], `Duplicate worldbuilding item id: ${id}`);
      }
      if (seenBefore(fileIds, file.id)) {
        addIssue(["items", i, "file", "id"], `Duplicate worldbuilding item file id: ${file.id}`);
      }
      // No rule here ties a path to the item id, so paths need a check of their own.
      if (seenBefore(paths, file.path)) {
        addIssue(
          ["items", i, "file", "path"],
          `Duplicate worldbuilding item file path: ${file.path}`,
        );
      }
    });
  }),
);

const LongWorldbuildingTextCategorySchema = v.pipe(
  v.strictObject({
    ...categoryEntries,
    format: v.literal("text"),
    contentAuthority: v.literal("markdown"),
    file: LongMarkdownFileReferenceSchema,
  }),
  rules(({ id, file }, addIssue) => {
    if (file.id !== longWorldbuildingFileId(id)) {
      addIssue(["file", "id"], "Worldbuilding text file id must match its stable category id.");
    }
  }),
);

/**
 * The issues come from the schema that format selects, so a text category isn't also blamed for
 * lacking items.
 */
export const LongWorldbuildingCategorySchema = v.variant("format", [
  LongWorldbuildingListCategorySchema,
  LongWorldbuildingTextCategorySchema,
]);
export type LongWorldbuildingCategory = RecordOf<typeof LongWorldbuildingCategorySchema>;
