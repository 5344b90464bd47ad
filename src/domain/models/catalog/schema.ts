import * as v from "valibot";
import {
  digestSchema,
  nonEmptyTextSchema,
  textSchema,
  wholeNumberSchema,
} from "@/domain/core/field-schemas";
import { areDistinct } from "@/domain/core/lists/distinct";
import type { RecordOf } from "@/domain/core/schema";

const nameSchema = textSchema(1, 300);

const catalogModelSchema = v.strictObject({
  id: nameSchema,
  provider: nameSchema,
  api: nameSchema,
  reasoning: v.boolean(),
  input: v.pipe(v.array(v.picklist(["text", "image"])), v.minLength(1)),
  contextWindow: wholeNumberSchema(1),
  maxTokens: wholeNumberSchema(1),
  thinkingLevelMap: v.exactOptional(v.record(v.string(), v.nullable(v.string()))),
  compat: v.exactOptional(v.record(v.string(), v.unknown())),
  // These two restrict the entry to the models of one provider, or of one API.
  matchProvider: v.exactOptional(nameSchema),
  matchApi: v.exactOptional(nameSchema),
});
export type CatalogModel = RecordOf<typeof catalogModelSchema>;

export type ModelInput = CatalogModel["input"][number];

/** From our level to the value that is sent; null marks a level that the model doesn't offer. */
export type ThinkingLevelMap = Readonly<Record<string, string | null>>;

/** Switches that shape a request body. An absent one changes nothing. */
export type ModelCompat = Readonly<Record<string, unknown>>;

export const modelCatalogSchema = v.pipe(
  v.strictObject({
    schemaVersion: v.literal(1),
    source: nonEmptyTextSchema,
    // Carried, never checked.
    contentHash: v.exactOptional(digestSchema),
    // Of two equally good matches the earlier one wins.
    models: v.array(catalogModelSchema),
  }),
  v.check(({ models }) => areDistinct(models.map(entryKey)), "模型目录存在重复条目"),
);
export type ModelCatalog = RecordOf<typeof modelCatalogSchema>;

function entryKey({ matchProvider, provider, api, id }: CatalogModel): string {
  return `${matchProvider ?? provider}:${api}:${id}`;
}
