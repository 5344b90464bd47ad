import { onAbort } from "@/agent/transport/http/abort";
import type { WritingAgentToolExecutor } from "@/agent/writing/gateway/tool-executor";
import {
  type WritingAgentToolIntent,
  writingAgentToolIntentSchema,
} from "@/domain/agent/tools/intents";
import type { WritingAgentToolResult } from "@/domain/agent/tools/results";
import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import { SUBAGENT_ABORTED_MESSAGE } from "@/domain/teams/subagent-call";
import { interceptedExecutor } from "./intercepted-executor";
import { WORKSPACE_WRITE_TOOL_NAMES } from "./modes";

/** Runs works one at a time, in the order of the calls. The signal ends only the wait. */
type Queue = <Result>(signal: AbortSignal, work: () => Promise<Result>) => Promise<Result>;

/** Of one `spawn_subagent` call. Its two queues never wait for each other. */
export interface SubagentWriteLock {
  /** By object id, the task that last staged a change to it. */
  readonly lastWriter: Map<string, string>;
  /** For changes to the work. */
  readonly run: Queue;
  /** For questions to the author. */
  readonly ask: Queue;
}

export function createSubagentWriteLock(): SubagentWriteLock {
  return { lastWriter: new Map(), run: createQueue(), ask: createQueue() };
}

/** The executor for a child that changes the work while others do. */
export function lockWorkspaceWrites(
  executor: WritingAgentToolExecutor,
  lock: SubagentWriteLock,
  writerLabel: string,
): WritingAgentToolExecutor {
  async function write(key: string, stage: () => Promise<WritingAgentToolResult>) {
    const otherWriter = lock.lastWriter.get(key) ?? writerLabel;
    const note = otherWriter === writerLabel ? undefined : conflictNote(key, otherWriter);
    const result = await stage().catch((failure) => {
      throw note ? withNote(failure, note) : failure;
    });
    if (result.details.kind === "proposal") {
      lock.lastWriter.set(key, writerLabel);
      return result;
    }
    return note ? { ...result, content: `${result.content}\n${note}` } : result;
  }

  return interceptedExecutor(executor, (next) => async (toolCallId, params, signal) => {
    const intent = parse(writingAgentToolIntentSchema, params);
    const execute = () => next(toolCallId, intent, signal);
    if (!WORKSPACE_WRITE_TOOL_NAMES.has(intent.tool)) return execute();
    const key = objectKey(intent);
    return lock.run(signal, key ? () => write(key, execute) : execute);
  });
}

export function subagentParallelNote(): string {
  return "本任务与其他子智能体并行运行，它们可能同时修改作品。只修改任务交给你的对象；写入被拒绝并提示对象刚被其他并行任务修改时，先重新 read 再改，仍无法完成就在交接摘要中说明，不要反复覆盖。";
}

function createQueue(): Queue {
  let tail: Promise<unknown> = Promise.resolve();
  return (signal, work) => {
    const ahead = tail;
    const result = waitUnlessAborted(ahead, signal).then(work);
    // A caller that gives up ends early, and must not let the next one pass those ahead of it.
    tail = Promise.allSettled([ahead, result]).then(() => {});
    return result;
  };
}

function waitUnlessAborted(ahead: Promise<unknown>, signal: AbortSignal): Promise<unknown> {
  return new Promise((resolve, reject) => {
    const stopListening = onAbort(signal, () => reject(new Error(SUBAGENT_ABORTED_MESSAGE)));
    void ahead.then(resolve).then(stopListening);
  });
}

/** All documents of one chapter count as one object. */
function objectKey(intent: WritingAgentToolIntent): string | undefined {
  if (intent.tool !== "edit" && intent.tool !== "delete") return undefined;
  const { target } = intent;
  return ("chapterId" in target && target.chapterId) || target.id;
}

function conflictNote(key: string, otherWriter: string): string {
  return `提示：${key} 刚被并行子任务 ${otherWriter} 修改，上面的结果可能由此引起。请重新 read 完整读取后，只改动你负责的部分；仍无法完成时，在交接摘要中说明，交给主智能体协调。`;
}

function withNote(cause: unknown, note: string): unknown {
  if (!(cause instanceof Error)) return cause;
  const message = `${cause.message}\n${note}`;
  if (!(cause instanceof QuillmereError)) return new Error(message, { cause });
  const { code, status } = cause.detail;
  return new QuillmereError(code, message, { cause, ...(status !== undefined && { status }) });
}
