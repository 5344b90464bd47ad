/*
 * Turns a finished chat message into the compact record that is synced. The process events are
 * folded into one entry per tool call and per subagent, proposals are reduced to titles and
 * counts, and attachments to their metadata. The result is validated against the record schema and
 * measured; when it is too long, it is tried once more without its details. A message that came
 * from another device carries some of these lists in its remote part, and they are taken from
 * there.
 */
import * as v from "valibot";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import type { AgentProcessEvent } from "@/domain/conversation/replies/process-record";
import {
  conversationSyncAttachmentSchema,
  conversationSyncProposalSchema,
  conversationSyncSubagentSchema,
} from "@/domain/conversation/sync-remote";
import { grouped } from "@/domain/core/lists/grouped";
import { type Schema, safeParse } from "@/domain/core/schema";
import { textStart } from "@/domain/core/text/cut-text";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { stableSyncJson } from "@/domain/sync/canonical-json";
import {
  CONVERSATION_SYNC_RECORD_MAX_CHARS,
  CONVERSATION_SYNC_SUMMARY_MAX_LENGTH,
  type ConversationSyncMessage,
  type ConversationSyncSubagent,
  type ConversationSyncTool,
  conversationSyncMessageSchema,
  conversationSyncStepSchema,
  conversationSyncToolSchema,
} from "./records";
import {
  exportedMessageStatus,
  exportedProposalStatus,
  exportedSubagentStatus,
  exportedToolStatus,
} from "./statuses";

export type ProposalsById = ReadonlyMap<string, AgentProposal>;

/**
 * What the author sees of a message, without the contents of its attachments and proposals. Null
 * while it is streaming, and when it doesn't fit a record.
 */
export function mobileMessageRecord(
  message: ChatMessage,
  proposals: ProposalsById,
): ConversationSyncMessage | null {
  const { id, role, content, createdAt, status, runId, error, modelConfigId } = message;
  // A reply still streaming would get a new record with each piece of text.
  if (status === "streaming") return null;
  const thinking = thinkingOf(message);
  // Optional members are left out when they are empty, not set to undefined or "". A value that
  // the schema refuses here, such as an overlong id, costs the whole message its record.
  const parsed = safeParse(conversationSyncMessageSchema, {
    schemaVersion: 1,
    kind: "quillmere.conversation-message",
    id,
    role,
    content,
    createdAt,
    status: exportedMessageStatus[status],
    ...(runId && { runId }),
    ...(error?.message && { errorMessage: summaryOf(error.message) }),
    ...(modelConfigId && { model: { configId: textStart(modelConfigId, 120) } }),
    ...(thinking && { thinking }),
    ...listsOf(message, proposals),
    ...(message.remote?.compactions && { compactions: message.remote.compactions }),
  });
  if (!parsed.success) return null;
  if (fits(parsed.output)) return parsed.output;
  // The slim form can still be too long, since the content itself is never shortened.
  const slim = withoutDetails(parsed.output);
  return fits(slim) ? slim : null;
}

/**
 * Events and steps can hold the same thinking, so the steps count only when the events give no
 * text. Joining both would double it.
 */
function thinkingOf({ agentEvents = [], processingSteps = [] }: ChatMessage): string {
  const deltas = agentEvents.map((event) => (event.type === "thinking-delta" ? event.delta : ""));
  const steps = processingSteps.map((step) => (step.type === "thinking" ? step.content : ""));
  return deltas.join("") || steps.join("");
}

/** The lists that have entries. A received message passes on what it came with. */
function listsOf(message: ChatMessage, proposals: ProposalsById) {
  const { remote, agentEvents = [], processingSteps = [], attachments = [] } = message;
  // Entries are checked one by one, so that an invalid one is dropped alone instead of failing the
  // whole record. Proposals and subagents of a received message come from its remote part: its
  // proposal ids are empty, and its events lack the subagents without a tool call. Its tools are
  // still read from the events.
  const lists = {
    steps: valid(
      conversationSyncStepSchema,
      processingSteps.filter(({ type }) => type !== "compaction"),
    ),
    tools: valid(conversationSyncToolSchema, tools(agentEvents)),
    proposals: valid(
      conversationSyncProposalSchema,
      remote ? remote.proposals : proposalSummaries(message.proposalIds, proposals),
    ),
    subagents: valid(
      conversationSyncSubagentSchema,
      remote ? remote.subagents : subagents(agentEvents),
    ),
    attachments: valid(conversationSyncAttachmentSchema, [
      ...attachments.map(({ id, name, kind, mediaType, size }) => ({
        id,
        name,
        kind,
        mediaType,
        size,
      })),
      ...(remote?.attachments ?? []),
    ]),
  };
  // A missing list and an empty one thus give the same record.
  return Object.fromEntries(Object.entries(lists).filter(([, list]) => list.length > 0));
}

function valid(schema: Schema<unknown>, entries: readonly unknown[] = []): readonly unknown[] {
  return entries.filter((entry) => v.is(schema, entry));
}

/**
 * A call counts as stopped from its start until its end arrives, so one that was broken off needs
 * no further handling. The end replaces the entry but takes over the input summary, which only the
 * start has. The map keeps the call at the place of its start, and an end without a start still
 * gives an entry.
 */
function tools(events: readonly AgentProcessEvent[]): readonly ConversationSyncTool[] {
  const calls = new Map<string, ConversationSyncTool>();
  for (const event of events) {
    if (event.type === "tool-start") {
      const { toolCallId: id, toolName: name, inputSummary } = event;
      calls.set(id, { id, name, status: "stopped", ...(inputSummary && { inputSummary }) });
    } else if (event.type === "tool-end") {
      const { toolCallId: id, toolName: name, resultSummary } = event;
      const inputSummary = calls.get(id)?.inputSummary;
      calls.set(id, {
        id,
        name,
        status: exportedToolStatus[event.status],
        ...(inputSummary && { inputSummary }),
        ...(resultSummary && { resultSummary }),
      });
    }
  }
  return [...calls.values()];
}

/**
 * Proposals that can't be found are skipped. A discard date overrides the status, so an applied
 * proposal that was undone later is exported as discarded. Updates count as additions: one created
 * and two updated give 3.
 */
function proposalSummaries(ids: readonly string[], proposals: ProposalsById) {
  return ids.flatMap((id) => {
    const proposal = proposals.get(id);
    if (proposal === undefined) return [];
    const { summary, status, discardedAt, impactPreview: impact } = proposal;
    return {
      id,
      title: textStart(impact.summary || summary, 512),
      summary: summaryOf(summary),
      status: discardedAt === undefined ? exportedProposalStatus[status] : "discarded",
      additions: impact.createdCount + impact.updatedCount,
      deletions: impact.deletedCount,
    };
  });
}

type SubagentEvent = Extract<AgentProcessEvent, { readonly type: "subagent" }>;

function subagents(events: readonly AgentProcessEvent[]): readonly ConversationSyncSubagent[] {
  const byChild = grouped(
    events.filter((event) => event.type === "subagent"),
    ({ childId }) => childId,
  );
  // Children appear in the order that the map holds them, and the first event of each supplies its
  // name and tool call.
  return [...byChild.values()].flatMap((own) => (own[0] ? subagentOf(own[0], own) : []));
}

function subagentOf(
  { childId: id, name, parentToolCallId: toolCallId }: SubagentEvent,
  events: readonly SubagentEvent[],
): ConversationSyncSubagent {
  // Stopped is the status of a subagent whose completion never came.
  let subagent: ConversationSyncSubagent = { id, name, toolCallId, status: "stopped" };
  const output: string[] = [];
  for (const { activity } of events) {
    if (activity.type === "started" && activity.task) {
      subagent = { ...subagent, task: summaryOf(activity.task) };
    } else if (activity.type === "text-delta") {
      output.push(activity.delta);
    } else if (activity.type === "completed") {
      subagent = {
        ...subagent,
        status: exportedSubagentStatus[activity.status],
        ...(activity.summary && { summary: summaryOf(activity.summary) }),
      };
    }
  }
  // Without any text the member is left out. The pieces are collected and joined once, so "很" and
  // "好" become "很好".
  return output.length === 0 ? subagent : { ...subagent, output: output.join("") };
}

function summaryOf(text: string): string {
  return textStart(text, CONVERSATION_SYNC_SUMMARY_MAX_LENGTH);
}

/**
 * Measures the serialized record in UTF-16 units, not in bytes, and so counts member names and
 * quotes too.
 */
function fits(record: ConversationSyncMessage): boolean {
  return stableSyncJson(record).length <= CONVERSATION_SYNC_RECORD_MAX_CHARS;
}

function withoutDetails(record: ConversationSyncMessage): ConversationSyncMessage {
  // Proposals, attachments and the error message stay. The flag tells the reader of the record
  // that something was left out.
  const { thinking: _1, steps: _2, tools: _3, subagents: _4, compactions: _5, ...slim } = record;
  return { ...slim, detailsOmitted: true };
}
