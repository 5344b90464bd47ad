import type { AssistantMessage } from "@/agent/transport/messages/message";
import { sha256Hex, utf8Encode } from "@/domain/core/sha256";
import { type AgentMessage, toolCallsOf } from "./messages";

/** Stored events and proposals take 512 characters, and a subagent puts its own id in front. */
const LOCAL_ID_MAX_LENGTH = 256;

/**
 * The id under which tools and events know a call. Some gateways carry a signature in the id and
 * need it back unchanged, so an overlong one is replaced here and not in the transcript.
 */
export function localToolCallId(id: string): string {
  return id.length <= LOCAL_ID_MAX_LENGTH ? id : `call_${sha256Hex(utf8Encode(id))}`;
}

/**
 * Some providers number the calls of each reply from 0, while proposals, questions and the ids of
 * created objects are all keyed by the call's id. A repeat is renamed before anything reads it, so
 * its result carries the same id when both are sent back. Signatures stay on their blocks.
 */
export function withUniqueToolCallIds(
  reply: AssistantMessage,
  earlier: readonly AgentMessage[],
): AssistantMessage {
  const ownIds = new Set(toolCallsOf(reply).map(({ id }) => id));
  if (ownIds.size === 0) return reply;
  const used = new Set(earlier.flatMap(toolCallsOf).map(({ id }) => id));
  const isFree = (id: string) => !used.has(id) && !ownIds.has(id);
  const content = reply.content.map((block) => {
    if (block.type !== "toolCall") return block;
    const call = used.has(block.id) ? { ...block, id: renumbered(block.id, isFree) } : block;
    used.add(call.id);
    return call;
  });
  return { ...reply, content };
}

/** Keeps the provider's form, such as "functions.read:0", which some models expect to see again. */
function renumbered(id: string, isFree: (id: string) => boolean): string {
  const stem = id.replace(/\d{1,9}$/, "");
  let number = 1;
  while (!isFree(`${stem}${number}`)) number += 1;
  return `${stem}${number}`;
}
