import * as v from "valibot";
import { areDistinct } from "@/domain/core/lists/distinct";
import { rules } from "@/domain/core/schema";
import { workspacePathIsWithin, workspaceRelativePathSchema } from "@/domain/core/workspace-paths";

/** The write-ahead record of a committed change, and its staged texts, in the novel's folder. */
export const LONG_PROJECT_INTENT = "transactions/long-project-intent.json";
export const LONG_PROJECT_STAGING = "transactions/long-project-staged";

export const stagedIntentSchema = v.pipe(
  v.strictObject({
    schemaVersion: v.literal(2),
    /** Files and folders that are only moved, in this order, before everything else. */
    moves: v.exactOptional(
      v.array(
        v.strictObject({ from: workspaceRelativePathSchema, to: workspaceRelativePathSchema }),
      ),
    ),
    writes: v.array(
      v.strictObject({
        path: workspaceRelativePathSchema,
        staged: workspaceRelativePathSchema,
        length: v.pipe(v.number(), v.integer(), v.minValue(0)),
        /** The author's own text holds what damage leaves, so that it tells nothing. */
        hasDamagedBytes: v.exactOptional(v.literal(true)),
      }),
    ),
    deletes: v.array(workspaceRelativePathSchema),
  }),
  rules((intent, report) => {
    const staged = intent.writes.map((write) => write.staged);
    const inStaging = staged.every((path) => path.startsWith(`${LONG_PROJECT_STAGING}/`));
    if (!hasValidTargets(intent) || !areDistinct(staged) || !inStaging) report([], INVALID_TARGETS);
  }),
);

/** The intent that earlier versions wrote, with the texts inline. */
const inlineIntentSchema = v.pipe(
  v.strictObject({
    schemaVersion: v.literal(1),
    writes: v.array(v.strictObject({ path: workspaceRelativePathSchema, content: v.string() })),
    deletes: v.array(workspaceRelativePathSchema),
  }),
  rules((intent, report) => {
    if (!hasValidTargets(intent)) report([], INVALID_TARGETS);
  }),
);

export const intentSchema = v.union([stagedIntentSchema, inlineIntentSchema]);

export type StagedIntent = v.InferOutput<typeof stagedIntentSchema>;
export type LongProjectIntent = v.InferOutput<typeof intentSchema>;

const INVALID_TARGETS = "Invalid long project transaction targets.";

function hasValidTargets({
  moves = [],
  writes,
  deletes,
}: {
  readonly moves?: readonly { readonly to: string }[];
  readonly writes: readonly { readonly path: string }[];
  readonly deletes: readonly string[];
}): boolean {
  const targets = [...moves.map(({ to }) => to), ...writes.map(({ path }) => path), ...deletes];
  return (
    areDistinct(targets) && !targets.some((path) => workspacePathIsWithin("transactions", path))
  );
}
