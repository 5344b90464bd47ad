import type { AgentMessage } from "@/agent/loop/messages";
import type { Usage } from "@/agent/transport/messages/message";

export const MAIN_LANE = "main";

/** A node of a session's tree. */
export type SessionEntry = NewEntry & Stamp & { readonly parentId: string | null };

/** A line of a lane's journal of operations. */
export type SessionRecord = NewRecord & Stamp;

interface Stamp {
  /** All changes of a session share one counter, which starts at 1 and has no gaps. */
  readonly seq: number;
  readonly timestamp: number;
}

/** Ids are unique among the entries and the records of a session together. */
export type NewEntry = { readonly id: string } & (
  | { readonly type: "message"; readonly message: AgentMessage }
  | { readonly type: "model_change"; readonly provider: string; readonly modelId: string }
  | { readonly type: "thinking_level_change"; readonly thinkingLevel: string }
  | { readonly type: "active_tools_change"; readonly activeToolNames: readonly string[] }
  | {
      readonly type: "compaction";
      readonly summary: string;
      readonly tokensBefore: number;
      readonly retainedTail: readonly AgentMessage[];
      readonly details?: Partial<FileLists>;
    }
  | {
      readonly type: "branch_summary";
      readonly summary: string;
      readonly fromId: string;
      readonly details?: Partial<FileLists>;
    }
  | { readonly type: "custom"; readonly customType: string; readonly data?: unknown }
);

export interface FileLists {
  readonly readFiles: readonly string[];
  readonly modifiedFiles: readonly string[];
}

export const ENTRY_TYPES: readonly NewEntry["type"][] = [
  "message",
  "model_change",
  "thinking_level_change",
  "active_tools_change",
  "compaction",
  "branch_summary",
  "custom",
];

export const OPERATION_KINDS = ["run", "compaction", "navigation"] as const;
export type OperationKind = (typeof OPERATION_KINDS)[number];

/** The store reads none of their own fields. */
const OPAQUE_RECORD_TYPES = [
  "abort_requested",
  "step_attempt",
  "tool_started",
  "queue_enqueued",
  "queue_cancelled",
  "write_deferred",
] as const;

export const RECORD_TYPES: readonly NewRecord["type"][] = [
  "operation_started",
  "operation_finished",
  "usage",
  ...OPAQUE_RECORD_TYPES,
];

/** `runId` is the id of the "operation_started" record that a record belongs to. */
export type NewRecord = OpenFields & { readonly id: string; readonly lane: string } & (
    | {
        readonly type: "operation_started";
        readonly intent: OpenFields & { readonly kind: OperationKind };
      }
    | { readonly type: "operation_finished"; readonly runId: string }
    | { readonly type: "usage"; readonly usage: Usage; readonly runId?: string }
    | { readonly type: (typeof OPAQUE_RECORD_TYPES)[number]; readonly runId?: string }
  );

type OpenFields = Readonly<Record<string, unknown>>;

/** One change of a session, and one line of its file. An entry that a fork copied has no lane. */
export type SessionMutation =
  | { readonly kind: "entry"; readonly lane?: string; readonly entry: SessionEntry }
  | { readonly kind: "record"; readonly record: SessionRecord }
  | LaneMutation
  | FactMutation;

export type SessionLogItem =
  | { readonly kind: "entry"; readonly seq: number; readonly entry: SessionEntry }
  | { readonly kind: "record"; readonly seq: number; readonly record: SessionRecord }
  | LaneMutation
  | FactMutation;

/** A named pointer to the entry that the next one is appended below. */
export interface SessionLane {
  readonly lane: string;
  readonly leafId: string | null;
}

type LaneMutation = { readonly kind: "lane"; readonly seq: number } & SessionLane;

/** Without its name or label, a fact clears it. */
export type FactMutation = { readonly kind: "fact"; readonly seq: number } & (
  | { readonly fact: "name"; readonly name?: string }
  | { readonly fact: "label"; readonly targetId: string; readonly label?: string }
);

export function nameFact(seq: number, name: string | undefined): FactMutation {
  return { kind: "fact", seq, fact: "name", ...(name !== undefined && { name }) };
}

export function labelFact(seq: number, targetId: string, label: string | undefined): FactMutation {
  return { kind: "fact", seq, fact: "label", targetId, ...(label !== undefined && { label }) };
}
