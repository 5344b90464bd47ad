import { pendingAgentQuestionForProject } from "@/domain/agent/questions/state";
import type { AgentApprovalMode } from "@/domain/agent/run-request";
import type { AgentApp } from "../apps/agent";
import type { ModelServer, RecordedRequest, ScriptedReply } from "./server";

export type ScriptedCall = readonly [tool: string, args: object, callId?: string | undefined];

/** Yields tool calls and gets each one's result back. */
export type ModelSteps<Result = void> = Generator<ScriptedCall, Result, string>;

/** Starts from the run's user message. */
export type ModelScript = (userMessage: string) => ModelSteps;

const OBJECT_ID =
  /\b(?:section|stage|world|worlditem|volume|arc|storyplot|chapter|character|event|foreshadow|beat)_\w+/g;

/**
 * Runs one prompt against a model that follows the script and, like a real one, may only use ids
 * that it has been shown. A question is answered with its last option. Returns the tools' results.
 */
export async function runScript(
  app: AgentApp,
  approvalMode: AgentApprovalMode,
  script: ModelScript,
): Promise<readonly string[]> {
  const rethrow = followScript(app.server, script);
  const stopAnswering = answerQuestions(app);
  await app.state.sendPrompt("写吧", { approvalMode }).finally(stopAnswering);
  rethrow();
  if (app.reply.status !== "complete") throw new Error(JSON.stringify(app.reply.error));
  return app.toolResults();
}

/**
 * Lets the server answer the next run by the script, and then with `closingText`. An assertion of
 * the script fails inside the server: the returned function throws it again, once the run has ended.
 */
export function followScript(server: ModelServer, script: ModelScript, closingText = "写好了。") {
  let steps: ModelSteps | undefined;
  const failures: unknown[] = [];

  function nextReply({ body }: RecordedRequest) {
    const last = textOf(body?.messages.at(-1)?.content);
    steps ??= script(last);
    const step = steps.next(last);
    if (step.done) return closingText;
    const [name, args, id] = step.value;
    const shown = JSON.stringify(body);
    const unknownId = JSON.stringify(args)
      .match(OBJECT_ID)
      ?.find((objectId) => !shown.includes(objectId));
    if (unknownId) throw new Error(`The model was never shown ${unknownId}.`);
    server.reply(reply);
    return { toolCalls: [{ name, arguments: args, ...(id !== undefined && { id }) }] };
  }
  const reply: ScriptedReply = (request) => {
    try {
      return nextReply(request);
    } catch (failure) {
      failures.push(failure);
      return closingText;
    }
  };

  server.reply(reply);
  return () => {
    if (failures.length > 0) throw failures[0];
  };
}

/** A call that must become a proposal. */
export function* submit(tool: string, args: object): ModelSteps<string> {
  const result = yield [tool, args];
  found(result, /^(已提交|已形成待审提案)：/);
  return result;
}

/** Proposes a new object of a novel, and gives its id. */
export function* create(kind: string, meta: object, content: string): ModelSteps<string> {
  return found(yield* submit("create", { kind, meta, content }), /新目标：id=(\w+)/);
}

/** Reads a text of a novel, and proposes to replace it. */
export function* rewrite(id: string, content: string, document?: string): ModelSteps {
  yield ["read", { id, document }];
  yield* submit("edit", { id, document, content, allow_overwrite_existing: true });
}

/** The first group of a pattern that must be in the text. */
export function found(text: string, pattern: RegExp): string {
  const group = pattern.exec(text)?.[1];
  if (group === undefined) throw new Error(`${pattern} is not in: ${text}`);
  return group;
}

function answerQuestions(app: AgentApp): () => void {
  const answered = new Set<string>();
  return app.store.subscribe(({ agentQuestionState, submitAgentQuestionAnswer }) => {
    const asked = pendingAgentQuestionForProject(agentQuestionState, app.open.projectId)?.question;
    if (!asked || answered.has(asked.id)) return;
    answered.add(asked.id);
    const selections = asked.questions.map(({ id, options }) => ({
      questionId: id,
      optionId: options.at(-1)?.id ?? null,
      text: null,
    }));
    queueMicrotask(() => void submitAgentQuestionAnswer({ questionSetId: asked.id, selections }));
  });
}

function textOf(content: unknown): string {
  return Array.isArray(content) ? content.map(({ text }) => text).join("") : String(content);
}
