/*
 * Defines and checks the intent that swaps one proposal for another, in two stored versions.
 * Version 1 holds the whole conversation and version 2 a manifest of it; both share the common
 * fields and the rules of `validateProposals`. Only version 1 can show whether the message
 * references both proposals, so `validateGenerationIntent` checks an intent in that form, while
 * the stored schema picks its version by `schemaVersion`.
 */
import * as v from "valibot";
import { contentRevisionSchema } from "@/domain/agent/revisions";
import { type Conversation, isRead } from "@/domain/conversation/conversation";
import { migrateStoredConversation } from "@/domain/conversation/migration";
import { workspaceTimestampSchema } from "@/domain/core/field-schemas";
import { areDistinct } from "@/domain/core/lists/distinct";
import { parse, type RecordOf, type ReportIssue, rules } from "@/domain/core/schema";
import { prefixedWorkspaceIdSchema, workspaceStableIdSchema } from "@/domain/core/workspace-ids";
import { projectMatchesWorkspaceType, workspaceTypeSchema } from "@/domain/core/workspace-records";
import { proposalAssistantMessage } from "@/domain/proposals/message-references";
import { agentProposalReservationSchema, agentProposalSchema } from "@/domain/proposals/proposal";
import { conversationFileManifestSchema } from "@/storage/conversations/files";

/**
 * Both versions spread these entries into strict objects, so a required field added here would
 * also be demanded of intents that are already on disk.
 */
const commonSchema = v.strictObject({
  operationId: prefixedWorkspaceIdSchema("operation"),
  projectId: workspaceStableIdSchema,
  workspaceType: workspaceTypeSchema,
  previousReservation: agentProposalReservationSchema,
  previousFinal: agentProposalSchema,
  replacement: agentProposalSchema,
  conversationExpectedRevision: contentRevisionSchema,
  createdAt: workspaceTimestampSchema,
});

/**
 * Takes any value and leaves the judgement to the migration, so a conversation in an older form
 * comes out in the present one.
 */
const anyVersionConversationSchema = v.pipe(
  v.unknown(),
  v.rawTransform(({ dataset, addIssue, NEVER }) => {
    // A failed migration becomes an issue of the schema, so the caller gets an ordinary parse
    // failure with its path instead of a foreign exception.
    try {
      return migrateStoredConversation(dataset.value);
    } catch {
      addIssue({ message: "Invalid generation conversation." });
      return NEVER;
    }
  }),
);

/**
 * Replaces a pending proposal by a later one of the same reply: the first is rejected, the second
 * stored, and the conversation references both.
 */
export const agentProposalGenerationIntentSchema = v.pipe(
  v.strictObject({
    ...commonSchema.entries,
    schemaVersion: v.literal(1),
    conversation: anyVersionConversationSchema,
  }),
  rules((intent, report) => {
    validateProposals(intent, report);
    const { conversation, previousFinal, replacement } = intent;
    // No matching message gives an empty list, which fails below. For a previous "a" and a
    // replacement "b", the ids "a", "b" pass, while "a", "b", "b" or "b" alone are refused.
    const ids = proposalAssistantMessage(conversation, replacement)?.proposalIds ?? [];
    if (!areDistinct(ids) || !ids.includes(previousFinal.id) || !ids.includes(replacement.id)) {
      report(
        ["conversation"],
        "Final conversation must reference both generation proposals on the exact assistant message.",
      );
    }
  }),
);
export interface AgentProposalGenerationIntent
  extends Omit<RecordOf<typeof agentProposalGenerationIntentSchema>, "conversation"> {
  readonly conversation: Conversation;
}

/** The rules are about a reply of the open session. Sessions that were not read stay as they are. */
export function validateGenerationIntent(
  intent: AgentProposalGenerationIntent,
): AgentProposalGenerationIntent {
  const { conversation } = intent;
  // Unread sessions are left out of the checked copy only. The caller's own conversation is put
  // back over the parsed result, so they aren't lost from the history that gets stored.
  const read = { ...conversation, history: conversation.history.filter(isRead) };
  return {
    ...parse(agentProposalGenerationIntentSchema, { ...intent, conversation: read }),
    conversation,
  };
}

/** Version 2, which is written today, names a conversation whose pieces are stored already. */
export const agentProposalGenerationStoredIntentSchema = v.variant("schemaVersion", [
  agentProposalGenerationIntentSchema,
  v.pipe(
    v.strictObject({
      ...commonSchema.entries,
      schemaVersion: v.literal(2),
      conversationManifest: conversationFileManifestSchema,
    }),
    rules((intent, report) => validateProposals(intent, report)),
  ),
]);
export type StoredGenerationIntent = RecordOf<typeof agentProposalGenerationStoredIntentSchema>;

/**
 * Each broken rule is reported without stopping, so one parse can name several faults at once.
 */
function validateProposals(intent: RecordOf<typeof commonSchema>, report: ReportIssue): void {
  const { projectId, workspaceType, previousReservation, previousFinal, replacement } = intent;
  if (!projectMatchesWorkspaceType(projectId, workspaceType)) {
    report(["projectId"], "Project/type mismatch.");
  }
  const areOfWork = [previousFinal, replacement].every(
    (proposal) => proposal.projectId === projectId && proposal.workspaceType === workspaceType,
  );
  // Two proposals can only take each other's place within the same run and the same assistant
  // message, and they need different ids because each has a file of its own.
  if (
    !areOfWork ||
    previousFinal.runId !== replacement.runId ||
    previousFinal.assistantMessageId !== replacement.assistantMessageId ||
    previousFinal.id === replacement.id
  ) {
    report([], "Generation proposal identity mismatch.");
  }
  // A rejection is exactly one step: a reservation at revision 3 needs a final at revision 4, with
  // a decision time and no time of application. A final at 3 or 5 is refused.
  if (
    previousFinal.id !== previousReservation.proposalId ||
    previousFinal.revision !== previousReservation.proposalRevision + 1 ||
    previousFinal.status !== "rejected" ||
    previousFinal.decidedAt === null ||
    previousFinal.appliedAt !== null
  ) {
    report(["previousFinal"], "Previous proposal must advance exactly to rejected.");
  }
  // A proposal's own rules keep a pending one free of decision times.
  if (replacement.revision !== 1 || replacement.status !== "pending") {
    report(["replacement"], "Replacement must be a new pending proposal.");
  }
}
