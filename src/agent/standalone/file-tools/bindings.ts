/*
 * Turns the read, write and edit tools, which expect an environment with each call, into agent
 * tools that need none. Binding closes over the environment and a list of secrets, and a call then
 * goes straight through to the tool. Results come back untouched, while a failure is redacted,
 * shortened and thrown again as a new Error.
 */
import type { AgentTool } from "@/agent/loop/tool";
import type { MobileExecutionEnv } from "@/agent/standalone/environment/execution-env";
import { textStart } from "@/domain/core/text/cut-text";
import { createEditTool } from "./edit";
import type { ExecutionTool } from "./execution-tool";
import { createReadTool } from "./read";
import { createWriteTool } from "./write";

/**
 * Counted in UTF-16 units, without the ellipsis that marks a cut.
 */
const MAX_ERROR_LENGTH = 400;

export function createMobileFileTools(
  env: MobileExecutionEnv,
  secrets: readonly string[] = [],
): AgentTool[] {
  const tools: ExecutionTool[] = [createReadTool(), createWriteTool(), createEditTool()];
  return tools.map((tool) => bindExecutionTool(tool, env, secrets));
}

/** The secrets are kept out of the tool's errors, but not out of its results. */
export function bindExecutionTool<Arguments, Details>(
  tool: ExecutionTool<Arguments, Details>,
  env: MobileExecutionEnv,
  secrets: readonly string[] = [],
): AgentTool<Arguments, Details> {
  // Picked by name, so another property of a tool reaches the agent only if it is added here too.
  const { name, label, description, parameters, prepareArguments } = tool;
  return {
    name,
    label,
    description,
    parameters,
    ...(prepareArguments && { prepareArguments }),
    async execute(toolCallId, args, signal, onUpdate) {
      try {
        // The `await` matters: a bare `return` would let a rejected promise pass by the catch.
        return await tool.execute(toolCallId, args, signal, onUpdate, { env });
      } catch (failure) {
        throw sanitizeToolError(failure, secrets);
      }
    },
  };
}

function sanitizeToolError(failure: unknown, secrets: readonly string[]): Error {
  const isError = failure instanceof Error;
  // Redacted first: a cut could leave the start of a secret behind.
  const text = redact(isError ? failure.message : "Tool failed", secrets);
  const message = text.length > MAX_ERROR_LENGTH ? `${textStart(text, MAX_ERROR_LENGTH)}…` : text;
  return new Error(message, isError ? { cause: failure } : undefined);
}

function redact(message: string, secrets: readonly string[]): string {
  // Empty entries must go first, because `replaceAll` with an empty string would put the marker
  // around every character.
  return secrets
    .filter(Boolean)
    .reduce((text, secret) => text.replaceAll(secret, "[redacted]"), message);
}
