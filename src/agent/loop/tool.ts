import type {
  AssistantMessage,
  ImageContent,
  TextContent,
  ToolDeclaration,
  Usage,
} from "@/agent/transport/messages/message";

/** A tool that a model can call. Whatever it throws goes back to the model as a failed result. */
export interface AgentTool<Arguments = unknown, Details = unknown> extends ToolDeclaration {
  readonly label: string;
  /** Rewrites the raw arguments before they are validated, or refuses them by throwing. */
  readonly prepareArguments?: (raw: unknown) => unknown;
  /** Makes all calls of a reply that calls this tool run one after the other. */
  readonly executionMode?: "sequential";
  /**
   * The id is unique within the agent's transcript; the arguments fit `parameters`. All calls of one
   * reply get that very reply.
   */
  execute(
    toolCallId: string,
    args: Arguments,
    signal?: AbortSignal,
    onUpdate?: (partialResult: AgentToolResult<Details>) => void,
    reply?: AssistantMessage,
  ): Promise<AgentToolResult<Details>>;
}

export interface AgentToolResult<Details = unknown> {
  /** For the model. */
  readonly content?: readonly (TextContent | ImageContent)[] | undefined;
  /** For the app. */
  readonly details: Details;
  readonly isError?: boolean | undefined;
  /** The call was to change something and has not, for the reason that the content gives. */
  readonly isRefusal?: boolean | undefined;
  readonly usage?: Usage | undefined;
  /** When every result of a reply says so, the model is not asked again. */
  readonly terminate?: boolean | undefined;
  readonly structuredContent?: unknown;
}

/** What a tool throws when it was to change something and has not. */
export class RefusedChange extends Error {
  override readonly name = "RefusedChange";
}

export function createErrorToolResult(text: string): AgentToolResult {
  return { content: [{ type: "text", text }], details: {} };
}
