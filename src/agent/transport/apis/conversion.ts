// What the requests of the four wire APIs have in common.
import { type JsonRecord, record } from "@/agent/transport/http/json-values";
import type { ConversationMessage, ImageContent } from "@/agent/transport/messages/message";
import { contentText } from "@/agent/transport/messages/system-messages";

/** The base address with a path appended, without query and fragment. */
export function endpoint(baseUrl: string, suffix: string): string {
  const url = new URL(baseUrl);
  const isHttp = url.protocol === "http:" || url.protocol === "https:";
  if (!isHttp || url.username || url.password) throw new Error("Invalid endpoint configuration");
  return `${url.protocol}//${url.host}${url.pathname.replace(/\/+$/, "")}${suffix}`;
}

/** Only the text blocks: an image in a tool's result is sent to no API. */
export function messageText(message: ConversationMessage): string {
  return contentText(message.content, "");
}

export function toolParameters(schema: unknown): JsonRecord {
  const parameters = record(schema);
  if (parameters.type !== "object") throw new Error("Invalid tool schema protocol");
  return parameters;
}

export function dataUrl({ mimeType, data }: ImageContent): string {
  return `data:${mimeType};base64,${data}`;
}

export interface MergedMessage {
  readonly byModel: boolean;
  readonly parts: JsonRecord[];
}

/** For APIs in which the model and the user must alternate; tool results count as the user's. */
export function alternating(
  messages: readonly ConversationMessage[],
  partsOf: (message: ConversationMessage) => JsonRecord[],
): MergedMessage[] {
  const merged: MergedMessage[] = [];
  for (const message of messages) {
    const parts = partsOf(message);
    if (parts.length === 0) continue;
    const byModel = message.role === "assistant";
    const last = merged.at(-1);
    if (last?.byModel === byModel) last.parts.push(...parts);
    else merged.push({ byModel, parts });
  }
  return merged;
}
