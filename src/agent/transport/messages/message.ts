/** A conversation as every provider's API is given it: an ordered list of these four kinds. */
export type Message = SystemMessage | ConversationMessage;

export type ConversationMessage = UserMessage | AssistantMessage | ToolResultMessage;

/** Carries the system prompt and the tools, or a later change to them. */
export interface SystemMessage {
  readonly role: "system";
  readonly content: string | readonly TextContent[];
  /** Named parts of the prompt, applied in key order; null removes one. */
  readonly sections?: Readonly<Record<string, string | null>>;
  readonly toolsAdded?: readonly ToolDeclaration[];
  readonly toolsRemoved?: readonly { readonly name: string }[];
  /** Milliseconds since 1970, as in all messages; 0 for the initial system message. */
  readonly timestamp: number;
}

/** What a model is told of a tool. A tool definition has these fields and more. */
export interface ToolDeclaration {
  readonly name: string;
  readonly description: string;
  /** A JSON Schema of type "object". */
  readonly parameters: object;
  readonly constrainedSampling?: unknown;
}

export interface UserMessage {
  readonly role: "user";
  readonly content: string | readonly (TextContent | ImageContent)[];
  readonly timestamp: number;
}

export interface ToolResultMessage<Details = unknown> {
  readonly role: "toolResult";
  readonly toolCallId: string;
  readonly toolName: string;
  readonly content: readonly (TextContent | ImageContent)[];
  readonly details?: Details;
  readonly usage?: Usage;
  readonly isError: boolean;
  readonly durationMs?: number;
  readonly timestamp: number;
}

/** A model's reply. The fields that are not readonly are stamped on it after it was built. */
export interface AssistantMessage {
  readonly role: "assistant";
  /** In the order in which the blocks began. */
  readonly content: readonly AssistantContent[];
  readonly api: string;
  readonly provider: string;
  /** The id that was sent to the provider. */
  readonly model: string;
  readonly usage: Usage;
  readonly stopReason: StopReason;
  /** The provider's own word for why it stopped; only for the record. */
  readonly rawStopReason?: string;
  readonly errorMessage?: string;
  /** How long the provider asks to be left alone after a failure. */
  readonly retryAfterMs?: number;
  readonly responseId?: string;
  readonly deferred?: DeferredHandle;
  diagnostics?: readonly AssistantMessageDiagnostic[];
  /** For a streamed reply, when the request began. */
  readonly timestamp: number;
  durationMs?: number;
  /** The reasoning level that the turn ran with; the agent loop adds it. */
  thinkingLevel?: string;
}

/**
 * "pending" only while a reply is being produced. After "length" a tool call may hold cut
 * arguments, so no call of such a reply may be run.
 */
export type StopReason =
  "stop" | "length" | "toolUse" | "error" | "aborted" | "pending" | "deferred";

export type AssistantContent = TextContent | ThinkingContent | ToolCall;

export interface TextContent {
  readonly type: "text";
  readonly text: string;
  /** Opaque, like all signatures: the provider checks it when the block is sent back. */
  readonly textSignature?: string;
}

export interface ThinkingContent {
  readonly type: "thinking";
  readonly thinking: string;
  readonly thinkingSignature?: string;
  /** The provider sent the reasoning only encrypted; the text stays empty. */
  readonly redacted?: boolean;
  /** It came as a part of the text. Such servers don't take it back. */
  readonly fromText?: boolean;
}

export interface ImageContent {
  readonly type: "image";
  /** Base64. */
  readonly data: string;
  readonly mimeType: string;
}

export interface ToolCall {
  readonly type: "toolCall";
  readonly id: string;
  readonly name: string;
  /** Empty until the call is complete. */
  readonly arguments: Readonly<Record<string, unknown>>;
  /** Why the arguments could not be read. They are empty then, and the call must not be run. */
  readonly argumentsProblem?: string;
  thoughtSignature?: string;
}

export interface Usage {
  /** Prompt tokens other than those of `cacheRead` and `cacheWrite`. */
  readonly input: number;
  /** Reasoning included. */
  readonly output: number;
  readonly cacheRead: number;
  readonly cacheWrite: number;
  readonly totalTokens: number;
  readonly cost: Prices & { readonly total: number };
}

export interface Prices {
  readonly input: number;
  readonly output: number;
  readonly cacheRead: number;
  readonly cacheWrite: number;
}

/** Names a reply that the provider delivers later. */
export interface DeferredHandle {
  readonly provider: string;
  readonly modelId: string;
  readonly api: string;
  readonly id: string;
  readonly pollAfterMs?: number;
}

export interface AssistantMessageDiagnostic {
  readonly type: string;
  readonly timestamp: number;
  readonly error: DiagnosticError;
  readonly details?: unknown;
}

export interface DiagnosticError {
  readonly name?: string;
  readonly message: string;
  readonly stack?: string;
  readonly code?: string | number;
}
