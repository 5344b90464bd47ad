import { expect, test } from "vitest";
import { fauxAssistantMessage } from "@/agent/standalone/scripted/replies";
import { branchOf, userMessage } from "../../../../tests/support/agent/standalone";
import { buildSessionContext } from "./context";

test("the messages start at the last compaction, the settings at the root", () => {
  const entries = branchOf(
    { type: "thinking_level_change", thinkingLevel: "high" },
    { type: "compaction", summary: "旧", tokensBefore: 1, retainedTail: [userMessage("丢")] },
    { type: "model_change", provider: "p", modelId: "m" },
    { type: "compaction", summary: "新", tokensBefore: 2, retainedTail: [userMessage("留")] },
    fauxAssistantMessage("", { stopReason: "deferred" }),
    { type: "branch_summary", summary: "", fromId: "e0" },
    { type: "custom", customType: "constructor" },
    { type: "custom", customType: "note" },
  );
  const context = buildSessionContext(entries, {
    entryTransforms: [(kept) => kept.filter(({ id }) => id !== "e6")],
    entryProjectors: { note: (_entry, index) => [userMessage(`第${index}`)] },
  });
  expect(context).toMatchObject({
    thinkingLevel: "high",
    model: { provider: "faux", modelId: "faux-1" },
    activeToolNames: null,
    messages: [{ summary: "新" }, { content: "留" }, { content: "第3" }],
  });
  expect(buildSessionContext(entries).messages).toHaveLength(2);
});
