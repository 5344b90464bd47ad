import type { AgentMessage } from "@/agent/loop/messages";
import type { ApiKeySource } from "@/agent/writing/session/services";
import type { LibraryAgentEvent, LibraryProcessEvent } from "@/domain/catalog/agent/events";
import type { LibraryProposal } from "@/domain/catalog/library/proposal";
import type { SubagentActivity } from "@/domain/conversation/replies/subagent-events";
import { SUBAGENT_SUMMARY_MAX_LENGTH } from "@/domain/conversation/replies/subagent-events";
import { QuillmereError } from "@/domain/core/app-error";
import { textStart } from "@/domain/core/text/cut-text";
import type { DelegatedRun, LibraryDelegation, ManagerTask } from "./delegation-port";
import { snapshotLibraryParentHistory } from "./parent-history";
import { createKilnLibraryAgentSession, type LibraryAgentSessionOptions } from "./session";

export interface LibraryManagerTask extends ManagerTask {
  readonly runtime: LibraryDelegation;
  readonly secrets: ApiKeySource;
  readonly parentMessages: readonly AgentMessage[];
  /** The summaries of the tasks that this one has waited for. */
  readonly handoff: AgentMessage | undefined;
  readonly callbacks: {
    activity(activity: SubagentActivity): void;
    proposal(proposal: LibraryProposal): void;
    process(event: LibraryProcessEvent): void;
  };
  readonly options: Pick<LibraryAgentSessionOptions, "platform" | "usage" | "webSearchSession">;
}

/** Runs one delegated task on a session of its own. Gives the manager's closing words, or fails. */
export async function runLibraryManagerTask(input: LibraryManagerTask): Promise<string> {
  const { task, signal, handoff, callbacks } = input;
  if (task.trim() === "") throw new QuillmereError("configuration", "子智能体任务不能为空。");
  const history = snapshotLibraryParentHistory(input.parentMessages);
  const session = createKilnLibraryAgentSession(input.secrets, {
    ...input.options,
    initialMessages: handoff ? [...history, handoff] : history,
    activity: callbacks.activity,
  });
  const run = await input.runtime.prepare(input);
  const { model, runSettings } = run.spec;
  const { thinkingLevel } = runSettings;
  callbacks.activity({ type: "model", modelConfigId: model.id, label: model.label, thinkingLevel });
  return closingWords(session.run(run.spec, signal), run, input);
}

/** The reply's text after the last tool call or retry. Stages each mutation before it reads on. */
async function closingWords(
  events: AsyncIterable<LibraryAgentEvent>,
  { stage }: DelegatedRun,
  { signal, callbacks }: LibraryManagerTask,
): Promise<string> {
  let reply: string[] = [];
  for await (const event of events) {
    if (signal.aborted) continue;
    if (event.type === "text-delta") {
      reply.push(event.delta);
      callbacks.activity({ type: "text-delta", delta: event.delta });
    } else if (event.type === "process") {
      if (event.event.type === "tool-start" || event.event.type === "retry-scheduled") reply = [];
      callbacks.process(event.event);
    } else if (event.type === "mutation") {
      const proposal = await stage(event.mutation, event.toolCallId);
      if (proposal) callbacks.proposal(proposal);
    } else if (event.type === "end") {
      if (event.status === "completed") return summaryOf(reply);
      throw event.error ? new QuillmereError(event.error.code, event.error.message) : stopped();
    }
  }
  throw signal.aborted ? stopped() : new QuillmereError("protocol", "子智能体未返回完整结束状态。");
}

function summaryOf(reply: readonly string[]): string {
  const summary = textStart(reply.join(""), SUBAGENT_SUMMARY_MAX_LENGTH).trim();
  if (summary === "") throw new QuillmereError("protocol", "子智能体没有生成可交接的摘要。");
  return summary;
}

function stopped(): QuillmereError {
  return new QuillmereError("busy", "子智能体运行已停止。");
}
