/*
 * Compares the tools that the messages declare with those the context has, and writes the
 * difference into the last added system message, or into a new one placed first.
 */
import type { SystemMessage } from "@/agent/transport/messages/message";
import { getCurrentTools, getToolStateChanges } from "@/agent/transport/messages/tool-declarations";
import type { AgentContext } from "./config";
import { type AgentMessage, isModelMessage } from "./messages";

/** The messages about to be added, made to declare exactly the tools that the context has now. */
export function declareToolChanges(
  context: AgentContext,
  added: readonly AgentMessage[],
): readonly AgentMessage[] {
  const last = [...added].reverse().find((message) => message.role === "system");
  const replacingLast = (replacement: SystemMessage) =>
    added.map((message) => (message === last ? replacement : message));

  // The last system message's own declarations are left out of the comparison, because the
  // computed changes replace them.
  const compared = last ? replacingLast(withoutTools(last)) : added;
  const declared = getCurrentTools([...context.messages, ...compared].filter(isModelMessage));
  const { toolsAdded, toolsRemoved } = getToolStateChanges(declared, context.tools ?? []);
  const changes = {
    ...(toolsAdded.length > 0 && { toolsAdded }),
    ...(toolsRemoved.length > 0 && { toolsRemoved }),
  };

  // Returns the same array when there is nothing to declare or to remove. A last message that
  // names tools without need goes on and loses those fields.
  if (!namesTools(changes) && !namesTools(last)) return added;
  if (last) return replacingLast({ ...withoutTools(last), ...changes });
  return [{ role: "system", content: "", ...changes, timestamp: Date.now() }, ...added];
}

function withoutTools({ toolsAdded: _, toolsRemoved: __, ...rest }: SystemMessage): SystemMessage {
  return rest;
}

function namesTools({ toolsAdded = [], toolsRemoved = [] }: Partial<SystemMessage> = {}): boolean {
  return toolsAdded.length + toolsRemoved.length > 0;
}
