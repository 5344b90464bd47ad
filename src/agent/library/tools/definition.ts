/*
 * Turns a tool declaration with a synchronous `run` into the asynchronous tool that the agent loop
 * executes, wrapping plain texts as results without a mutation.
 */
import type { Static, TObject } from "typebox";
import type { AgentTool, AgentToolResult } from "@/agent/loop/tool";
import { kilnStrictToolSampling } from "@/agent/toolkit/parameters";
import type { LibraryMutation } from "@/domain/catalog/library/mutation";

/**
 * The `details` carry the mutation; the kind `none` marks an answer that changes nothing.
 */
export type LibraryToolResult = AgentToolResult<LibraryMutation | { readonly kind: "none" }>;

interface ToolDefinition<Parameters extends TObject>
  extends Pick<AgentTool, "name" | "label" | "description" | "executionMode"> {
  readonly parameters: Parameters;
  /** A plain text is an answer without a change. Refusals are such texts, never thrown. */
  run(args: Static<Parameters>, toolCallId: string): LibraryToolResult | string;
}

export function defineTool<Parameters extends TObject>({
  run,
  ...declaration
}: ToolDefinition<Parameters>): AgentTool {
  return {
    ...declaration,
    ...kilnStrictToolSampling(declaration.parameters),
    // An exception from `run` isn't caught here and would reject the call, which is why refusals
    // have to be returned as texts.
    async execute(toolCallId, args: Static<Parameters>) {
      const result = run(args, toolCallId);
      return typeof result === "string" ? textResult(result) : result;
    },
  };
}

export function textResult(
  text: string,
  details: LibraryToolResult["details"] = { kind: "none" },
): LibraryToolResult {
  return { content: [{ type: "text", text }], details };
}
