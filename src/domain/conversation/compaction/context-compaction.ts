import * as v from "valibot";
import {
  digestSchema,
  textSchema,
  trimmedTextSchema,
  wholeNumberSchema,
  workspaceTimestampSchema,
} from "@/domain/core/field-schemas";
import { type RecordOf, type ReportIssue, rules } from "@/domain/core/schema";

export const CONTEXT_CHECKPOINT_SUMMARY_MAX_LENGTH = 40_000;
const CONTEXT_COMPACTION_ERROR_MAX_LENGTH = 4000;
const CONTEXT_COMPACTION_BUDGET_MIN_TOKENS = 16_000;
const CONTEXT_COMPACTION_BUDGET_MAX_TOKENS = 2_000_000;
const DEFAULT_CONTEXT_COMPACTION_BUDGET_TOKENS = 160_000;
export const MAX_CONTEXT_COMPACTIONS_PER_MESSAGE = 8;

/** Why a conversation was made shorter for the model. */
const CONTEXT_COMPACTION_REASONS = [
  "threshold",
  "overflow",
  "manual",
  "idle",
  "run_limit",
] as const;
export const contextCompactionReasonSchema = v.picklist(CONTEXT_COMPACTION_REASONS);

/** How: whole earlier turns left out, or a summary in their place. */
const CONTEXT_COMPACTION_LEVELS = ["prune", "summary"] as const;
export const contextCompactionLevelSchema = v.picklist(CONTEXT_COMPACTION_LEVELS);
export type ContextCompactionLevel = (typeof CONTEXT_COMPACTION_LEVELS)[number];

/** What the author has set. */
export const contextCompactionSettingsSchema = v.strictObject({
  enabled: v.boolean(),
  showManualButton: v.boolean(),
  // The context stays within it even when the model could read more.
  budgetTokens: wholeNumberSchema(
    CONTEXT_COMPACTION_BUDGET_MIN_TOKENS,
    CONTEXT_COMPACTION_BUDGET_MAX_TOKENS,
  ),
  // Without one, the conversation's own model writes the summaries.
  summaryModelId: v.exactOptional(textSchema(1, 120)),
});
export type ContextCompactionSettings = RecordOf<typeof contextCompactionSettingsSchema>;

export const DEFAULT_CONTEXT_COMPACTION_SETTINGS: ContextCompactionSettings = {
  enabled: true,
  showManualButton: false,
  budgetTokens: DEFAULT_CONTEXT_COMPACTION_BUDGET_TOKENS,
};

/** The form of preferences that were stored before the manual button existed. */
export const legacyContextCompactionSettingsSchema = v.strictObject({
  ...contextCompactionSettingsSchema.entries,
  showManualButton: v.exactOptional(v.boolean()),
});

export function migrateContextCompactionSettings(
  stored: RecordOf<typeof legacyContextCompactionSettingsSchema> | undefined,
): ContextCompactionSettings {
  return { ...DEFAULT_CONTEXT_COMPACTION_SETTINGS, ...stored };
}

function referencesSchema(most: number) {
  return v.exactOptional(v.pipe(v.array(trimmedTextSchema(1, 300)), v.maxLength(most)), []);
}

/** What the summarised turns had read, proposed and used. */
const contextCheckpointRefsSchema = v.strictObject({
  read: referencesSchema(300),
  proposed: referencesSchema(300),
  skills: referencesSchema(100),
  materials: referencesSchema(300),
});

/** A summary that stands for the earlier turns of a conversation. */
export const conversationCheckpointSchema = v.strictObject({
  summary: trimmedTextSchema(1, CONTEXT_CHECKPOINT_SUMMARY_MAX_LENGTH),
  // The first user message after the summary: by its run, or by its time when it has none.
  firstKeptRunId: v.exactOptional(textSchema(1, 200)),
  firstKeptCreatedAt: v.exactOptional(workspaceTimestampSchema),
  tokensBefore: wholeNumberSchema(0),
  createdAt: workspaceTimestampSchema,
  refs: v.exactOptional(contextCheckpointRefsSchema),
  // SHA-256 of the summarised messages: an edited one makes the summary void.
  coveredFingerprint: v.exactOptional(digestSchema),
});
export type ConversationCheckpoint = RecordOf<typeof conversationCheckpointSchema>;

export const contextCompactionErrorSchema = trimmedTextSchema(
  1,
  CONTEXT_COMPACTION_ERROR_MAX_LENGTH,
);

/** One compaction, as a chat message keeps it. */
export const chatContextCompactionSchema = v.pipe(
  v.strictObject({
    id: textSchema(1, 512),
    status: v.picklist(["running", "completed", "failed"]),
    reason: contextCompactionReasonSchema,
    level: v.exactOptional(contextCompactionLevelSchema),
    createdAt: workspaceTimestampSchema,
    completedAt: v.exactOptional(workspaceTimestampSchema),
    tokensBefore: v.exactOptional(wholeNumberSchema(0)),
    tokensAfter: v.exactOptional(wholeNumberSchema(0)),
    checkpoint: v.exactOptional(conversationCheckpointSchema),
    omittedTurns: v.exactOptional(wholeNumberSchema(1)),
    errorMessage: v.exactOptional(contextCompactionErrorSchema),
    // The model chosen for summaries was gone, and the conversation's own wrote it.
    summaryModelFallback: v.exactOptional(v.boolean()),
  }),
  rules((compaction, report) =>
    validateContextCompactionShape(
      { ...compaction, failed: compaction.status === "failed" },
      report,
    ),
  ),
);
export type ChatContextCompaction = RecordOf<typeof chatContextCompactionSchema>;

export const chatContextCompactionsSchema = v.pipe(
  v.array(chatContextCompactionSchema),
  v.maxLength(MAX_CONTEXT_COMPACTIONS_PER_MESSAGE),
);

interface CompactionShape {
  readonly failed: boolean;
  readonly level?: ContextCompactionLevel;
  readonly checkpoint?: unknown;
  readonly omittedTurns?: number;
  readonly errorMessage?: string;
}

/** Which fields a compaction may have for each outcome, both live and in a chat message. */
export function validateContextCompactionShape(
  { failed, level, checkpoint, omittedTurns, errorMessage }: CompactionShape,
  report: ReportIssue,
): void {
  if (failed && errorMessage === undefined) {
    report(["errorMessage"], "A failed compaction must explain the failure.");
  }
  if (checkpoint !== undefined && level !== "summary") {
    report(["checkpoint"], "Only summary compaction produces a checkpoint.");
  }
  if (omittedTurns !== undefined && level !== "prune") {
    report(["omittedTurns"], "Only prune compaction omits whole turns.");
  }
}
