import { expect, test } from "vitest";
import type { PromptAttachment } from "@/domain/conversation/attachments/attachments";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { modelConfig } from "../../../tests/support/models/configs";
import { attachmentHistory } from "./attachment-messages";

const attachments: PromptAttachment[] = [
  {
    id: "i",
    name: "地图.png",
    size: 1,
    kind: "image",
    mediaType: "image/png",
    digest: "a".repeat(64),
    width: 1,
    height: 1,
  },
  { id: "t", name: "设定.md", size: 6, kind: "text", mediaType: "text/markdown", content: "雪国" },
];
const stored = {
  id: "m",
  status: "complete",
  createdAt: "1970-01-01T00:00:01Z",
  proposalIds: [],
} as const;
const messages: ChatMessage[] = [
  { ...stored, role: "user", content: "看", attachments },
  { ...stored, role: "assistant", content: "半", status: "cancelled" },
  { ...stored, role: "assistant", content: "好" },
];

test("complete messages are sent again with their files and images", async () => {
  const reader = { readImage: async () => "QQ==" };
  expect(await attachmentHistory(messages, modelConfig("a"), reader)).toMatchObject([
    {
      content: [
        { type: "text", text: expect.stringMatching(/^看.*雪国/s) },
        { type: "image", data: "QQ==", mimeType: "image/png" },
      ],
      timestamp: 1000,
    },
    { role: "assistant", content: [{ text: "好" }] },
  ]);
  const lost = { readImage: () => Promise.reject(new Error("附件图片缺失或损坏")) };
  const [prompt] = await attachmentHistory(messages, modelConfig("a"), lost);
  expect(prompt?.content).toEqual([
    {
      type: "text",
      text: expect.stringMatching(/^看\n\n\[原消息包含图片，未进入本轮上下文.*雪国/s),
    },
  ]);
  await expect(attachmentHistory(messages, modelConfig("a"))).rejects.toThrow("图片读取服务不可用");
});
