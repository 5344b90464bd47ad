import { expect, test } from "vitest";
import type { AssistantMessage } from "@/agent/transport/messages/message";
import { zeroUsage } from "@/agent/transport/messages/model";
import { failureReply } from "../../../../tests/support/agent/agent-loop";
import { isContextOverflow } from "./overflow";

const usage = (input: number, output = 0) => ({ ...zeroUsage(), input, output, cacheRead: 10 });

test.each<[Partial<AssistantMessage>, boolean]>([
  [{ errorMessage: "This model's maximum context length is 65536 tokens" }, true],
  [{ errorMessage: "Rate limit reached: prompt is too long" }, false],
  [{ errorMessage: "413 status code (no body)" }, false],
  [{ errorMessage: "413 status code (no body)", provider: "cerebras" }, true],
  [{ stopReason: "stop", usage: usage(90) }, false],
  [{ stopReason: "stop", usage: usage(91) }, true],
  [{ stopReason: "length", usage: usage(89) }, true],
  [{ stopReason: "length", usage: usage(89, 1) }, false],
])("an overflow shows in the error text or in the usage (%#)", (reply, overflows) => {
  expect(isContextOverflow({ ...failureReply(""), ...reply }, 100)).toBe(overflows);
});
