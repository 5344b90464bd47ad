/*
 * Validates the manifest of an old novel before anything is recovered or converted. The object is
 * strict, so an unknown key is refused like a wrong value. The index path is pinned to one place,
 * because the migration reads the index from a constant path and doesn't consult this field.
 */
import * as v from "valibot";
import { workspaceTimestampSchema, workspaceTitleSchema } from "@/domain/core/field-schemas";
import type { RecordOf } from "@/domain/core/schema";
import { prefixedWorkspaceIdSchema } from "@/domain/core/workspace-ids";
import { workspaceFileReferenceSchema } from "@/domain/core/workspace-records";

/** The manifest of every old novel: version 2 changed the index alone. */
export const longProjectManifestSchema = v.strictObject({
  schemaVersion: v.literal(1),
  kind: v.literal("quillmere.long-book"),
  id: prefixedWorkspaceIdSchema("longbook"),
  title: workspaceTitleSchema,
  bookType: v.literal("long"),
  genre: workspaceTitleSchema,
  status: v.picklist(["editing", "completed"]),
  createdAt: workspaceTimestampSchema,
  updatedAt: workspaceTimestampSchema,
  workspaceIndexFile: v.pipe(
    workspaceFileReferenceSchema,
    v.check(
      ({ path }) => path === "long/index.json",
      "Long workspace index must be stored at long/index.json.",
    ),
  ),
});
export type OldManifest = RecordOf<typeof longProjectManifestSchema>;
