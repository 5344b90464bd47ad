import type { ChatMessage } from "@/domain/conversation/chat-message";
import { createEmptyConversation } from "@/domain/conversation/conversation";
import { memoryPlatform } from "@/platform/memory/platform";
import { ConversationRepository } from "@/storage/conversations/repository";
import { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import { storageOn } from "../tests/support/storage/files";
import type { Bench } from "./run";

const NOW = "2026-12-17T16:00:31.123Z";
const PATH = "catalog-projects/books/book_a/conversation.json";

const reply = (id: string, words: number): ChatMessage => {
  const content = "她推开门，雨还没有停。".repeat(words);
  return {
    id,
    role: "assistant",
    content,
    status: "streaming",
    createdAt: NOW,
    proposalIds: [],
    agentEvents: Array.from({ length: words }, (_, sequence) => ({
      sequence,
      occurredAt: NOW,
      type: "thinking-delta",
      delta: "他推开门，屋里没有人。",
    })),
    processingSteps: [{ id: "step", type: "response", content, createdAt: NOW }],
  };
};

/** A reply is saved every two seconds while it grows, at the end of a chat that may be years old. */
const conversationStorage: Bench = async (compare) => {
  const device = memoryPlatform();
  await device.claimWorkspace();
  const storage = storageOn(device);
  const corruptBackup = new CorruptFileBackup({ ...storage, clock: device.clock });
  const conversations = new ConversationRepository({ ...storage, corruptBackup, now: () => NOW });

  const earlier = Array.from({ length: 1999 }, (_, at) => {
    return { ...reply(`message_${at}`, 20), status: "complete" } as const;
  });
  const chat = (words: number) => ({
    ...createEmptyConversation(NOW),
    messages: [...earlier, reply("last", words)],
  });
  await conversations.save(PATH, chat(0));
  for (const length of [100, 2000]) {
    let words = length;
    const whole = chat(words);
    await compare({
      what: `save a chat of 2,000 messages whose last has grown to ${length} sentences`,
      ours: [
        "what is new",
        () => {
          words += 1;
          return conversations.save(PATH, chat(words));
        },
      ],
      beside: ["JSON.stringify of all", () => JSON.stringify(whole)],
    });
  }
};

export default conversationStorage;
