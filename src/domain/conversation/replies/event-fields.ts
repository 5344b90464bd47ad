import * as v from "valibot";
import {
  textSchema,
  wholeNumberSchema,
  workspaceTimestampSchema,
} from "@/domain/core/field-schemas";

// Fields shared by run events, child run events and chat messages, so that a message can store
// whatever a run reports.

/** The longest piece of streamed text that one event of a chat message holds. */
export const MAX_AGENT_TEXT_EVENT_LENGTH = 50_000;
export const MAX_EVENT_SUMMARY_LENGTH = 2000;
export const WRITING_AGENT_TOOL_INPUT_SUMMARY_MAX_LENGTH = 3000;
export const WRITING_AGENT_TOOL_RESULT_SUMMARY_MAX_LENGTH = 4000;

export const runtimeIdSchema = textSchema(1, 512);
export const deltaSchema = textSchema(0, MAX_AGENT_TEXT_EVENT_LENGTH);
export const eventSummarySchema = textSchema(0, MAX_EVENT_SUMMARY_LENGTH);

export const inputSummarySchema = textSchema(0, WRITING_AGENT_TOOL_INPUT_SUMMARY_MAX_LENGTH);
export const resultSummarySchema = textSchema(0, WRITING_AGENT_TOOL_RESULT_SUMMARY_MAX_LENGTH);
export const toolStatusSchema = v.picklist(["succeeded", "failed", "cancelled"]);

export const agentRetryFields = {
  summary: eventSummarySchema,
  nextAttempt: wholeNumberSchema(1),
  maxAttempts: wholeNumberSchema(1),
  retryAt: workspaceTimestampSchema,
};

export const runEndFields = {
  status: v.picklist(["completed", "cancelled", "failed"]),
  message: eventSummarySchema,
};
