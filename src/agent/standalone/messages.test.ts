import { expect, test } from "vitest";
import type { BashExecutionMessage } from "@/agent/loop/host-messages";
import { contentText } from "@/agent/transport/messages/system-messages";
import { convertToLlm, createBranchSummaryMessage, createCustomMessage } from "./messages";

test("a host's messages reach a model as user messages, in their order", () => {
  const bash = (changes: Partial<BashExecutionMessage>): BashExecutionMessage => ({
    ...{ role: "bashExecution", command: "ls", output: "", cancelled: false, truncated: false },
    timestamp: 1000,
    ...changes,
  });
  const converted = convertToLlm([
    bash({ exitCode: 0, truncated: true }),
    bash({ excludeFromContext: true }),
    bash({ exitCode: 2, cancelled: true }),
    bash({ exitCode: 2, output: "a", truncated: true, fullOutputPath: "/log" }),
    createCustomMessage("note", "记", true, undefined, "1970-01-01T00:00:01Z"),
    createBranchSummaryMessage("旁支", "e1", 1000),
  ]);
  expect(converted.every(({ role, timestamp }) => role === "user" && timestamp === 1000)).toBe(
    true,
  );
  expect(converted.map(({ content }) => contentText(content))).toEqual([
    "Ran `ls`\n(no output)",
    "Ran `ls`\n(no output)\n\n(command cancelled)",
    "Ran `ls`\n```\na\n```\n\nCommand exited with code 2\n\n[Output truncated. Full output: /log]",
    "记",
    expect.stringMatching(/<summary>\n旁支<\/summary>$/),
  ]);
});
