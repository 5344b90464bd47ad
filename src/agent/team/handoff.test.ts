import { expect, test } from "vitest";
import { SUBAGENT_SUMMARY_MAX_LENGTH } from "@/domain/conversation/replies/subagent-events";
import { handoffMessage } from "./handoff";

test.each([
  [4, SUBAGENT_SUMMARY_MAX_LENGTH],
  [59, 6000],
])("each of %i tasks hands over up to %i characters", (count, length) => {
  const summary = "稿".repeat(SUBAGENT_SUMMARY_MAX_LENGTH);
  const handoffs = Array.from({ length: count }, (_, at) => ({
    key: `t${at}`,
    name: "手",
    summary,
  }));
  const [, ...texts] = String(handoffMessage(handoffs).content).split("\n\n");
  expect(texts.map((text) => text.split("\n")[1]?.length)).toEqual(Array(count).fill(length));
});
