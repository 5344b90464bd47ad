import { expect, test } from "vitest";
import {
  collapseSystemMessages,
  getDeclaredTools,
  hasToolRedefinitions,
  renderSystemMessageUpdate,
  resolveTranscriptTools,
} from "@/agent/standalone/transcripts";
import type { Message, SystemMessage } from "./message";
import {
  getCurrentSystemMessage,
  getCurrentSystemPrompt,
  getCurrentTools,
  getToolStateChanges,
  normalizeContext,
} from "./system-messages";

const USER: Message = { role: "user", content: "你好", timestamp: 1 };
const system = (fields: Partial<SystemMessage>): SystemMessage => ({
  role: "system",
  content: "",
  timestamp: 5,
  ...fields,
});
const tool = (name: string, parameters: object = { type: "object" }) => ({
  name,
  description: name,
  parameters,
});

test("without a prompt or tools a transcript stays as it is", () => {
  const messages = [USER];
  expect(normalizeContext({ systemPrompt: "", tools: [], messages }).messages).toBe(messages);
  expect(getCurrentSystemMessage(messages)).toBeUndefined();
  expect(getCurrentSystemPrompt(messages)).toBe("");
});

test("the prompt is all contents, then the sections that still hold, in their first order", () => {
  const context = normalizeContext({
    systemPrompt: "P",
    messages: [
      system({ sections: { a: "1", gone: "x" } }),
      USER,
      system({ content: [{ type: "text", text: "Q" }], sections: { b: "2", gone: null } }),
      system({ sections: { a: "3" } }),
    ],
  });
  expect(getCurrentSystemPrompt(context.messages)).toBe("P\n\nQ\n\n3\n\n2");
  expect(collapseSystemMessages(context).messages).toEqual([
    { role: "system", content: "P\n\nQ", sections: { a: "3", b: "2" }, timestamp: 0 },
    USER,
  ]);
});

test("an update is described section by section", () => {
  const update = system({ content: "X", sections: { tone: null, voice: "V" } });
  expect(renderSystemMessageUpdate(update)).toBe(
    'X\n\nRemoved system prompt section "tone".\n\nUpdated system prompt section "voice":\n\nV',
  );
});

test("a changed tool is removed and added, and moves to the end", () => {
  const before = [tool("a", { type: "object", title: "A" }), tool("b"), tool("c")];
  const reordered = tool("a", { title: "A", type: "object" });
  const changes = getToolStateChanges(before, [{ ...reordered, ...{ execute() {} } }, tool("b")]);
  expect(changes).toEqual({
    toolsAdded: [reordered],
    toolsRemoved: [{ name: "a" }, { name: "c" }],
  });

  const messages = [system({ toolsAdded: before }), USER, system(changes)];
  expect(getCurrentTools(messages)).toEqual([tool("b"), reordered]);
  expect(getDeclaredTools(messages).map(({ name }) => name)).toEqual(["a", "b", "c"]);
  expect(hasToolRedefinitions(messages)).toBe(true);
  expect(resolveTranscriptTools(messages, true).anchorsAdditions).toBe(false);
});

test("tools that were only added can stay where they were added", () => {
  const messages = [system({ toolsAdded: [tool("a")] }), system({ toolsAdded: [tool("b")] })];
  expect(hasToolRedefinitions(messages)).toBe(false);
  expect(resolveTranscriptTools(messages, true).requestTools).toEqual([tool("a")]);
  expect(resolveTranscriptTools(messages, false).requestTools).toEqual([tool("a"), tool("b")]);
});
