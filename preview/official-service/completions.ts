// Chat Completions for the free models and the site's.
import { randomUUID } from "node:crypto";
import * as v from "valibot";
import { type Answer, type Call, Refusal } from "./routes";

export interface Model {
  readonly id: string;
  readonly label: string;
  /** Further fields of its entry in the catalog or list. */
  readonly listed?: object;
  reply(request: CompletionRequest): Reply;
}

export interface Reply {
  readonly text: string;
  readonly toolCall?: { readonly name: string; readonly arguments: object };
}

const partsSchema = v.pipe(
  v.array(v.object({ text: v.optional(v.string(), "") })),
  v.transform((parts) => parts.map(({ text }) => text).join("\n")),
);

const requestSchema = v.object({
  model: v.string(),
  messages: v.array(
    v.object({ role: v.string(), content: v.nullish(v.union([v.string(), partsSchema]), "") }),
  ),
  tools: v.optional(v.array(v.object({ function: v.object({ name: v.string() }) })), []),
});
export type CompletionRequest = v.InferOutput<typeof requestSchema>;

export function streamCompletion(models: readonly Model[], { body }: Call): Answer {
  const request = v.parse(requestSchema, body);
  const model = models.find(({ id }) => id === request.model);
  if (!model) throw new Refusal(404, "model_not_found");
  const events = [...chunksOf(model.reply(request), request)].map((one) => JSON.stringify(one));
  return (response) => {
    response.writeHead(200, { "content-type": "text/event-stream" });
    for (const event of [...events, "[DONE]"]) response.write(`data: ${event}\n\n`);
    response.end();
  };
}

function* chunksOf({ text, toolCall }: Reply, { messages }: CompletionRequest): Generator<object> {
  const choice = (delta: object, finish_reason: string | null = null) => ({
    choices: [{ index: 0, delta, finish_reason }],
  });
  yield choice({ role: "assistant", content: text });
  if (toolCall) {
    const called = { name: toolCall.name, arguments: JSON.stringify(toolCall.arguments) };
    const id = `call_${randomUUID()}`;
    yield choice({ tool_calls: [{ index: 0, id, type: "function", function: called }] });
  }
  yield choice({}, toolCall ? "tool_calls" : "stop");
  // A character counts as a token.
  const prompt_tokens = messages.reduce((sum, { content }) => sum + content.length, 0);
  yield { choices: [], usage: { prompt_tokens, completion_tokens: text.length } };
}
