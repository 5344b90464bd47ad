import { expect, test } from "vitest";
import { SUBAGENT_SUMMARY_MAX_LENGTH } from "@/domain/conversation/replies/subagent-events";
import { modelConfig } from "../../../tests/support/models/configs";
import { handoffMessage } from "./handoff";

test.each([
  [4, SUBAGENT_SUMMARY_MAX_LENGTH, 1_000_000],
  [59, 6000, 1_000_000],
  [4, 3100, 32_000],
])("each of %i tasks hands over up to %i characters to a window of %i", (count, length, window) => {
  const summary = "稿".repeat(SUBAGENT_SUMMARY_MAX_LENGTH);
  const handoffs = Array.from({ length: count }, (_, at) => ({
    key: `t${at}`,
    name: "手",
    summary,
  }));
  const model = modelConfig("m", { contextWindow: window, maxTokens: 8000 });
  const [, ...texts] = String(handoffMessage(handoffs, model).content).split("\n\n");
  expect(texts.map((text) => text.split("\n")[1]?.length)).toEqual(Array(count).fill(length));
});
