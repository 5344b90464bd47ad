import type { ConversationMessage } from "@/agent/transport/messages/message";
import { pendingReply } from "@/agent/transport/messages/model";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import type { CustomModelConfig } from "@/domain/models/settings";

/** The complete messages of a stored conversation, as if this model had written its replies. */
export function toAgentMessages(
  messages: readonly Pick<ChatMessage, "role" | "content" | "status" | "createdAt">[],
  { api, provider, modelId }: Pick<CustomModelConfig, "api" | "provider" | "modelId">,
): ConversationMessage[] {
  return messages
    .filter(({ status }) => status === "complete")
    .map(({ role, content, createdAt }) => {
      const created = Date.parse(createdAt);
      const timestamp = Number.isNaN(created) ? Date.now() : created;
      if (role === "user") return { role, content, timestamp };
      return {
        ...pendingReply({ api, provider, id: modelId }, timestamp),
        content: [{ type: "text", text: content }],
        stopReason: "stop",
      };
    });
}
