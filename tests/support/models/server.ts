// Imports no test runner, so that the tests of the Android variant can use it too.
import { createServer, type IncomingHttpHeaders, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { text as readText } from "node:stream/consumers";

/** A Chat Completions server on loopback that answers from a queue. */
export interface ModelServer {
  /** What an author enters as the Base URL; it ends in "/v1". */
  readonly baseUrl: string;
  /** Every request so far, model listings included. */
  readonly requests: readonly RecordedRequest[];
  /** Queues one reply for each coming completion request. */
  reply(...replies: ScriptedReply[]): void;
  /** What GET /models answers from now on: these ids, or an error. */
  listModels(answer: readonly string[] | ErrorReply): void;
  close(): Promise<void>;
}

export interface ModelServerOptions {
  /** With it, any other key gets 401. */
  readonly apiKey?: string;
  readonly models?: readonly string[];
  /** Answers when the queue is empty; without it, such a request gets 400. */
  readonly fallback?: ScriptedReply;
}

/** A plain text is a reply of that text; a function decides when the request has come. */
export type ScriptedReply = Reply | ((request: RecordedRequest) => Reply | Promise<Reply>);
type Reply = string | StreamedReply | ErrorReply | { readonly silent: true };

export interface StreamedReply {
  readonly thinking?: string;
  readonly text?: string;
  /** Arguments given as text are sent as they are, so they may be cut or malformed. */
  readonly toolCalls?: readonly {
    readonly id?: string;
    readonly name: string;
    readonly arguments: object | string;
  }[];
  /** `input` is without the cached tokens. By default 10 in and 5 out; null sends none. */
  readonly usage?: { input: number; output: number; cacheRead?: number } | null;
  /** By default "tool_calls" or "stop". */
  readonly finishReason?: string;
  /**
   * After the content, without a finish reason: the body ends, it ends in the middle of an event,
   * the line drops, or nothing comes.
   */
  readonly cut?: "end" | "mid-event" | "drop" | "hang";
  /** After the content, the rest waits for this. */
  readonly holdUntil?: Promise<unknown>;
  /** Characters in a delta, 8 by default, and the pause before each. */
  readonly chunkSize?: number;
  readonly chunkDelayMs?: number;
}

export interface ErrorReply {
  readonly status: number;
  /** A text is sent as it is, anything else as JSON. */
  readonly body?: unknown;
}

export interface RecordedRequest {
  readonly method: string;
  readonly path: string;
  readonly headers: IncomingHttpHeaders;
  /** Undefined for a request without a body. */
  readonly body: CompletionRequest | undefined;
  /** Resolves when the answer is complete, or the client has hung up. */
  readonly closed: Promise<void>;
}

export interface CompletionRequest {
  readonly model: string;
  readonly messages: readonly { role: string; content: unknown; [field: string]: unknown }[];
  readonly tools?: readonly { function: { name: string; parameters: unknown } }[];
  readonly [field: string]: unknown;
}

export async function startModelServer(options: ModelServerOptions = {}): Promise<ModelServer> {
  const requests: RecordedRequest[] = [];
  const queue: ScriptedReply[] = [];
  let models: readonly string[] | ErrorReply = options.models ?? ["test-model"];

  async function answer(request: RecordedRequest, response: ServerResponse): Promise<void> {
    const { path, headers } = request;
    const number = requests.push(request);
    if (options.apiKey !== undefined && headers.authorization !== `Bearer ${options.apiKey}`) {
      return sendJson(response, { status: 401 });
    }
    if (path.split("?")[0]?.endsWith("/models")) {
      if ("status" in models) return sendJson(response, models);
      const data = models.map((id) => ({ id, object: "model" }));
      return sendJson(response, { status: 200, body: { object: "list", data } });
    }
    if (!path.endsWith("/chat/completions")) return sendJson(response, { status: 404 });
    const next = queue.shift() ?? options.fallback ?? NOTHING_QUEUED;
    const reply = typeof next === "function" ? await next(request) : next;
    if (typeof reply === "string") return streamReply(response, { text: reply }, number);
    if ("status" in reply) return sendJson(response, reply);
    if (!("silent" in reply)) return streamReply(response, reply, number);
  }

  const server = createServer((incoming, response) => {
    const { method = "GET", url: path = "/", headers } = incoming;
    const closed = new Promise<void>((resolve) => response.once("close", resolve));
    readText(incoming)
      .then((text) => {
        const body = text === "" ? undefined : JSON.parse(text);
        return answer({ method, path, headers, body, closed }, response);
      })
      .catch((failure) => {
        console.error("The model server failed to answer:", failure);
        response.destroy();
      });
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  return {
    baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    requests,
    reply: (...replies) => void queue.push(...replies),
    listModels(next) {
      models = next;
    },
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}

const NOTHING_QUEUED: ErrorReply = { status: 400, body: { error: { message: "No reply queued" } } };

function sendJson(response: ServerResponse, { status, body }: ErrorReply): void {
  response.writeHead(status, { "content-type": "application/json" });
  const sent = body ?? { error: { message: `Scripted status ${status}` } };
  response.end(typeof sent === "string" ? sent : JSON.stringify(sent));
}

async function streamReply(
  response: ServerResponse,
  reply: StreamedReply,
  number: number,
): Promise<void> {
  const write = (text: string) => new Promise((written) => response.write(text, written));
  const send = (chunk: object) =>
    write(`data: ${JSON.stringify({ id: `chatcmpl-${number}`, ...chunk })}\n\n`);
  response.writeHead(200, { "content-type": "text/event-stream" });
  for (const delta of deltasOf(reply, number)) {
    if (reply.chunkDelayMs) await new Promise((wake) => setTimeout(wake, reply.chunkDelayMs));
    if (response.destroyed) return;
    await send({ choices: [{ index: 0, delta }] });
  }
  await reply.holdUntil;
  if (reply.cut === "end") response.end();
  if (reply.cut === "mid-event") response.end('data: {"choices":[{"delta":{"content":"断');
  if (reply.cut === "drop") response.destroy();
  if (reply.cut || response.destroyed) return;

  const { toolCalls = [], usage = { input: 10, output: 5 } } = reply;
  const finish_reason = reply.finishReason ?? (toolCalls.length > 0 ? "tool_calls" : "stop");
  await send({ choices: [{ index: 0, delta: {}, finish_reason }] });
  if (usage) {
    const { input, output, cacheRead = 0 } = usage;
    const counts = {
      prompt_tokens: input + cacheRead,
      completion_tokens: output,
      total_tokens: input + cacheRead + output,
      prompt_tokens_details: { cached_tokens: cacheRead },
    };
    await send({ choices: [], usage: counts });
  }
  response.end("data: [DONE]\n\n");
}

function* deltasOf(reply: StreamedReply, number: number): Generator<object> {
  const { thinking = "", text = "", toolCalls = [], chunkSize = 8 } = reply;
  const pieces = (whole: string) => whole.match(new RegExp(`.{1,${chunkSize}}`, "gsu")) ?? [];
  yield { role: "assistant", content: "" };
  for (const piece of pieces(thinking)) yield { reasoning_content: piece };
  for (const piece of pieces(text)) yield { content: piece };
  for (const [index, call] of toolCalls.entries()) {
    const { id = `call_${number}_${index}`, name, arguments: given } = call;
    yield { tool_calls: [{ index, id, type: "function", function: { name, arguments: "" } }] };
    for (const piece of pieces(typeof given === "string" ? given : JSON.stringify(given))) {
      yield { tool_calls: [{ index, function: { arguments: piece } }] };
    }
  }
}
