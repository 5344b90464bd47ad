/*
 * Defines the validated form of a manual library change as a union told apart by `kind`. The
 * variants are strict, so a "delete-entry" that also carries a title fails.
 */
import * as v from "valibot";
import { catalogTitleSchema } from "@/domain/catalog/kinds";
import { textSchema, wholeNumberSchema } from "@/domain/core/field-schemas";
import type { RecordOf } from "@/domain/core/schema";

/**
 * Checked here only as a number; comparing it with the manifest's current revision is left to the
 * code that applies the change.
 */
const expectedProjectRevision = wholeNumberSchema(0);
const title = catalogTitleSchema;

/** What the author does to a library by hand. An entry is the one that the selection names. */
export const libraryManualChangeSchema = v.variant("kind", [
  v.strictObject({
    kind: v.literal("create-entry"),
    expectedProjectRevision,
    title,
    stageId: textSchema(1, 64),
  }),
  v.strictObject({ kind: v.literal("rename-library"), expectedProjectRevision, title }),
  v.strictObject({ kind: v.literal("rename-entry"), expectedProjectRevision, title }),
  v.strictObject({ kind: v.literal("delete-entry"), expectedProjectRevision }),
  v.strictObject({ kind: v.literal("delete-library"), expectedProjectRevision }),
]);
export type LibraryManualChange = RecordOf<typeof libraryManualChangeSchema>;
