import type {
  AssistantMessage,
  TextContent,
  ThinkingContent,
  ToolCall,
  Usage,
} from "@/agent/transport/messages/message";
import { type ModelIdentity, pendingReply } from "@/agent/transport/messages/model";
import type { AssistantMessageEventStream } from "@/agent/transport/stream/assistant-stream";
import { argumentText, objectJson, readCallArguments, type ToolArguments } from "./call-arguments";
import { MissingTerminalEventError } from "./errors";
import { GrowingText } from "./growing-text";
import { ThinkingTags } from "./thinking-tags";

type Mutable<Record> = { -readonly [Field in keyof Record]: Record[Field] };
export type TextDraft = Mutable<TextContent> | Mutable<ThinkingContent>;
export type ToolCallDraft = Mutable<ToolCall>;

interface ReplyDraft extends Mutable<AssistantMessage> {
  content: (TextDraft | ToolCallDraft)[];
  usage: Mutable<Usage>;
}

interface Entry {
  readonly block: TextDraft | ToolCallDraft;
  readonly contentIndex: number;
  /** The block's text, or a call's argument text. */
  readonly text: GrowingText;
  /** Whether the block's text field is a getter over `text` for now. */
  growing: boolean;
  closed: boolean;
  signature?: () => string;
}

const NOT_BLANK = /\S/;

/**
 * Builds one reply from a provider's stream, whatever the API, and pushes its events. An adapter
 * names blocks by keys of its own. A stream that contradicts itself makes it throw.
 */
export class MobileStreamState {
  readonly output: ReplyDraft;
  /** Set by the adapter once the provider has said that the reply is over. */
  terminal = false;
  /** Whether a text, a thought or a tool's name is more than blanks. */
  hasContent = false;
  private readonly blocks = new Map<string, Entry>();
  private readonly tags = new Map<string, ThinkingTags>();

  constructor(
    model: ModelIdentity,
    private readonly events: AssistantMessageEventStream,
  ) {
    this.output = { ...pendingReply(model, Date.now()), content: [] };
  }

  block(key: string): TextDraft | ToolCallDraft | undefined {
    return this.blocks.get(key)?.block;
  }

  /** The text, or argument text, that has arrived for a key. */
  received(key: string): string {
    return (this.tags.get(key)?.received ?? this.blocks.get(key)?.text)?.read() ?? "";
  }

  text(key: string, delta: string, thinking = false): TextDraft {
    if (thinking) return this.append(key, delta, true);
    const tags = this.tags.get(key) ?? new ThinkingTags();
    this.tags.set(key, tags);
    return this.appendPieces(key, tags.push(delta));
  }

  private appendPieces(key: string, { thinking, text }: ReturnType<ThinkingTags["push"]>) {
    if (thinking !== "") {
      const block = this.append(`${key}:thinking`, thinking, true);
      if (block.type === "thinking") block.fromText = true;
    }
    return this.append(key, text, false);
  }

  private append(key: string, delta: string, thinking: boolean): TextDraft {
    const entry =
      this.blocks.get(key) ??
      this.open(key, thinking ? { type: "thinking", thinking: "" } : { type: "text", text: "" });
    const { block, contentIndex } = entry;
    if (block.type === "toolCall" || entry.closed) {
      throw new Error("Invalid content block protocol");
    }
    if (delta === "" || (block.type === "thinking" && block.redacted)) return block;
    appendText(entry, delta);
    this.hasContent ||= NOT_BLANK.test(delta);
    const type = thinking ? "thinking_delta" : "text_delta";
    this.events.push({ type, contentIndex, delta, partial: this.output });
    return block;
  }

  /** For a signature that changes with every delta: it is made once, when the block ends. */
  signLater(key: string, signature: () => string): void {
    const entry = this.blocks.get(key);
    if (entry) entry.signature = signature;
  }

  /** An empty id or name leaves the known one. */
  tool(key: string, id: string, name: string, fragment: ToolArguments = ""): ToolCallDraft {
    const entry =
      this.blocks.get(key) ?? this.open(key, { type: "toolCall", id, name, arguments: {} });
    const { block, contentIndex } = entry;
    if (block.type !== "toolCall" || entry.closed) throw new Error("Invalid tool block protocol");
    if (id) block.id = id;
    if (name) block.name = name;
    this.hasContent ||= NOT_BLANK.test(name);
    const delta = argumentText(fragment);
    if (delta === "") return block;
    entry.text.append(delta);
    this.events.push({ type: "toolcall_delta", contentIndex, delta, partial: this.output });
    return block;
  }

  /** The complete arguments of a call, reported after its deltas or instead of them. */
  toolSnapshot(key: string, id: string, name: string, snapshot: ToolArguments): void {
    const text = argumentText(snapshot);
    const received = this.received(key);
    const known = this.blocks.get(key);
    if (known?.closed && known.block.type === "toolCall") {
      checkCompletedCall(known.block, id, name, text === received ? "" : text);
      return;
    }
    this.tool(key, id, name);
    if (text === "") return;
    if (text.startsWith(received)) {
      this.blocks.get(key)?.text.append(text.slice(received.length));
    } else if (typeof snapshot === "string" || JSON.stringify(objectJson(received)) !== text) {
      throw new Error("Conflicting tool arguments protocol");
    }
  }

  /**
   * A call without a name or with arguments that can't be read stays open until `finish`: providers
   * close their blocks before they say that the output limit has cut the reply.
   */
  close(key: string): void {
    const entry = this.blocks.get(key);
    if (!entry || entry.closed) return;
    const { block, text } = entry;
    if (block.type === "toolCall") {
      if (!block.id || !block.name) return;
      const given = text.isEmpty ? { value: block.arguments } : readCallArguments(text.read());
      if ("problem" in given) return;
      block.arguments = given.value;
    } else this.endTags(key);
    this.end(entry);
  }

  private endTags(key: string): void {
    const tags = this.tags.get(key);
    if (tags) this.appendPieces(key, tags.end());
  }

  /** Ends a reply whose stream is over. The stop reason follows from the content, but for "length". */
  finish(): void {
    if (!this.terminal) throw new MissingTerminalEventError();
    const { output } = this;
    const isCut = output.stopReason === "length";
    for (const [key, entry] of this.blocks) {
      this.close(key);
      if (entry.closed) continue;
      if (!isCut) this.markUnreadable(entry);
      this.end(entry);
    }
    // A call that was cut before its name could be neither answered nor sent back.
    if (isCut) output.content = output.content.filter((block) => !isNameless(block));
    const hasCalls = output.content.some(({ type }) => type === "toolCall");
    const reason = isCut ? "length" : hasCalls ? "toolUse" : "stop";
    output.stopReason = reason;
    const { usage } = output;
    usage.totalTokens ||= usage.input + usage.output + usage.cacheRead + usage.cacheWrite;
    this.events.push({ type: "done", reason, message: output });
  }

  /** The model is told, and sends the call again. */
  private markUnreadable({ block, text, contentIndex }: Entry): void {
    if (block.type !== "toolCall") return;
    block.id ||= `call_${this.output.timestamp}_${contentIndex}`;
    const given = readCallArguments(text.read() || "{}");
    block.argumentsProblem = "problem" in given ? given.problem : "no tool was named";
  }

  /** Ends the reply with the content and usage that have arrived so far. */
  fail(reason: "error" | "aborted", errorMessage: string, retryAfterMs?: number): void {
    for (const [key, entry] of this.blocks) {
      if (entry.closed) continue;
      if (entry.block.type === "text") this.endTags(key);
      settle(entry);
    }
    this.output.stopReason = reason;
    this.output.errorMessage = errorMessage;
    if (retryAfterMs !== undefined) this.output.retryAfterMs = retryAfterMs;
    this.events.push({ type: "error", reason, error: this.output });
  }

  /** For the APIs whose count of prompt tokens includes the cached ones. */
  reportUsage(prompt: number, cached: number, output: number, total: number): void {
    const { usage } = this.output;
    usage.input = Math.max(0, prompt - cached);
    usage.cacheRead = cached;
    usage.output = output;
    usage.totalTokens = total;
  }

  private open(key: string, block: Entry["block"]): Entry {
    const contentIndex = this.output.content.push(block) - 1;
    const entry = { block, contentIndex, text: new GrowingText(), growing: false, closed: false };
    this.blocks.set(key, entry);
    this.events.push({ type: START_EVENTS[block.type], contentIndex, partial: this.output });
    return entry;
  }

  private end(entry: Entry): void {
    const { block, contentIndex } = entry;
    const partial = this.output;
    settle(entry);
    entry.closed = true;
    if (block.type === "toolCall") {
      this.events.push({ type: "toolcall_end", contentIndex, toolCall: block, partial });
    } else {
      const type = block.type === "text" ? "text_end" : "thinking_end";
      this.events.push({ type, contentIndex, content: entry.text.read(), partial });
    }
  }
}

const START_EVENTS = {
  text: "text_start",
  thinking: "thinking_start",
  toolCall: "toolcall_start",
} as const;

/** From its second piece on a block's text is a getter, so that it is joined only when read. */
function appendText(entry: Entry, delta: string): void {
  const { block, text } = entry;
  if (text.isEmpty) {
    if (block.type === "text") block.text = delta;
    else if (block.type === "thinking") block.thinking = delta;
  } else if (!entry.growing) {
    // A block's text field has the name of its type.
    Object.defineProperty(block, block.type, { get: () => text.read() });
    entry.growing = true;
  }
  text.append(delta);
}

/** Makes a block plain data again. */
function settle({ block, text, growing, signature }: Entry): void {
  if (growing) Object.defineProperty(block, block.type, { value: text.read(), writable: true });
  if (signature && block.type === "thinking") block.thinkingSignature = signature();
}

function checkCompletedCall(call: ToolCall, id: string, name: string, text: string): void {
  const differs =
    (id !== "" && id !== call.id) ||
    (name !== "" && name !== call.name) ||
    (text !== "" && JSON.stringify(objectJson(text)) !== JSON.stringify(call.arguments));
  if (differs) throw new Error("Conflicting completed tool protocol");
}

function isNameless(block: Entry["block"]): boolean {
  return block.type === "toolCall" && block.name === "";
}
