import { expect, test } from "vitest";
import type { AgentMessage } from "@/agent/loop/messages";
import { snapshotLibraryParentHistory } from "./parent-history";

const call = (id: string) => ({ type: "toolCall", id });
const reply = (...content: object[]) => ({ role: "assistant", content });
const result = (toolCallId: string) => ({ role: "toolResult", toolCallId });

test("keeps only tool calls and results that belong together", () => {
  const prompt = { role: "user", content: "记下来" };
  const messages = [
    { role: "system" },
    prompt,
    reply(call("answered"), call("open")),
    result("answered"),
    result("orphan"),
    reply(call("spawn")),
  ] as AgentMessage[];
  expect(snapshotLibraryParentHistory(messages)).toEqual([
    prompt,
    reply(call("answered")),
    result("answered"),
  ]);
});
