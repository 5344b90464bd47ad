import { readFileSync } from "node:fs";
import { Ajv } from "ajv";
import { Type } from "typebox";
import { expect, test } from "vitest";
import type { Message } from "@/agent/transport/messages/message";
import type { CustomModelConfig, WireApi } from "@/domain/models/settings";
import { runtimeOver } from "../../../../tests/support/agent/model-runtime";
import { recordedAnswers } from "../../../../tests/support/agent/provider-streams";
import { fetchOf } from "../../../../tests/support/agent/wire-apis";
import { modelConfig } from "../../../../tests/support/models/configs";
import { describeWithSamples, samplePath } from "../../../../tests/support/samples";

const tools = [
  {
    name: "read",
    description: "读取一章",
    parameters: Type.Object({
      id: Type.String({ minLength: 1 }),
      parts: Type.Optional(Type.Array(Type.Enum(["body", "outline"]))),
    }),
  },
];

const PROMPT: Message = {
  role: "user",
  content: [
    { type: "text", text: "照这张图写一章" },
    { type: "image", data: "iVBORw0KGgo=", mimeType: "image/png" },
  ],
  timestamp: 1,
};

/** Other vendors' additions to Chat Completions, which OpenAI's schema doesn't know. */
const VENDOR_FIELDS = ["thinking", "enable_thinking", "thinking_budget", "reasoning_split"];

const OFF = { reasoning: false };
const PORTABLE = { toolSchemaProfile: "portable" } as const;

/** Each API with a text that shows its reasoning was replayed, and the models to try. */
const CASES: [
  WireApi,
  string,
  [provider: string, modelId: string, Partial<CustomModelConfig>?][],
][] = [
  [
    "openai-completions",
    '"reasoning_details"',
    [
      ["openai", "gpt-4o"],
      ["openai", "gpt-5.2"],
      ["openai", "gpt-5.2", OFF],
      ["openai", "unknown", PORTABLE],
      ["deepseek", "deepseek-flash"],
      ["dashscope", "qwen3.8-max"],
      ["dashscope", "unknown"],
      ["zhipu", "glm-4.6v"],
      ["minimax-codeplan", "unknown"],
      ["custom", "gemini-3-pro"],
    ],
  ],
  [
    "openai-responses",
    '"encrypted_content"',
    [
      ["openai", "gpt-4o"],
      ["openai", "gpt-6-sol", { defaultThinkingLevel: "max" }],
      ["openai", "gpt-5.2", OFF],
      ["custom", "unknown", PORTABLE],
    ],
  ],
  [
    "google-generative-ai",
    '"thoughtSignature"',
    [
      ["google", "gemini-2.5-flash"],
      ["google", "gemini-2.5-flash", OFF],
      ["google", "gemini-3-pro-preview"],
      ["google", "gemini-4-carbon"],
    ],
  ],
];

describeWithSamples("requests pass the vendors' own schemas", () => {
  const answers = recordedAnswers().filter(({ status }) => status === 200);

  /** Every recorded reply, of all four APIs, as if this model had given it; each call is answered. */
  async function conversationWith({ provider, modelId }: CustomModelConfig): Promise<Message[]> {
    const messages: Message[] = [PROMPT];
    for (const { api, bytes } of answers) {
      const { ask } = runtimeOver(fetchOf(bytes), modelConfig("m", { provider, modelId, api }));
      const reply = await ask({ messages: [PROMPT] });
      if (reply.stopReason === "error") continue;
      messages.push(reply);
      for (const [at, block] of reply.content.entries()) {
        if (block.type !== "toolCall") continue;
        const call = { toolCallId: block.id, toolName: block.name, isError: at % 2 === 0 };
        const content = [{ type: "text", text: "第一章" }] as const;
        messages.push({ role: "toolResult", ...call, content, timestamp: 2 });
      }
      messages.push({ role: "user", content: "继续", timestamp: 3 });
    }
    return messages;
  }

  for (const [api, replayMark, models] of CASES) {
    const schema = JSON.parse(readFileSync(samplePath("request-schemas", `${api}.json`), "utf8"));
    const validate = new Ajv({ strict: false, validateFormats: false }).compile(schema);

    test.each(models)(`${api}: %s %s %j`, async (provider, modelId, changes = {}) => {
      const config = modelConfig("m", { api, provider, modelId, ...changes });
      const { ask, requests } = runtimeOver(fetchOf(""), config);
      await ask({
        systemPrompt: "你是写作助手。",
        tools,
        messages: await conversationWith(config),
      });

      const body = { ...requests[0]?.body };
      if (provider !== "openai") for (const field of VENDOR_FIELDS) delete body[field];
      validate(body);
      expect(validate.errors).toBeNull();
      for (const mark of [replayMark, "iVBORw0KGgo=", "读取一章"]) {
        expect(JSON.stringify(body).includes(mark), mark).toBe(true);
      }
    });
  }
});
