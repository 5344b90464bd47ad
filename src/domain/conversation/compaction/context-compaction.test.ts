/*
 * Checks which combinations of fields a compaction record may have, and how a checkpoint is
 * normalised when it is parsed.
 */
import { expect, test } from "vitest";
import { parse, safeParse } from "@/domain/core/schema";
import { chatContextCompactionSchema, conversationCheckpointSchema } from "./context-compaction";

const checkpoint = { summary: " 前情 ", tokensBefore: 1, createdAt: "2026-12-17T16:00:31.123Z" };
const running = {
  id: "c1",
  status: "running",
  reason: "threshold",
  createdAt: "2026-12-17T16:00:31.123Z",
};

// The second item is the field that the first issue must name, or undefined where the record is
// valid. A blank errorMessage is trimmed to nothing and so falls below the minimum length. A
// checkpoint without any level is refused just like one with "prune".
test.each([
  [{}, undefined],
  [{ level: "summary", checkpoint }, undefined],
  [{ level: "prune", omittedTurns: 1 }, undefined],
  [{ status: "failed" }, "errorMessage"],
  [{ status: "failed", errorMessage: " " }, "errorMessage"],
  [{ level: "prune", checkpoint }, "checkpoint"],
  [{ checkpoint }, "checkpoint"],
  [{ level: "summary", omittedTurns: 1 }, "omittedTurns"],
])("a compaction tells only what its outcome can have: %j", (fields, wrong) => {
  const result = safeParse(chatContextCompactionSchema, { ...running, ...fields });
  expect(result.success ? undefined : result.error.issues[0]?.path[0]).toBe(wrong);
});

test("a checkpoint's missing references are empty lists", () => {
  expect(parse(conversationCheckpointSchema, { ...checkpoint, refs: { read: ["a"] } })).toEqual({
    ...checkpoint,
    summary: "前情",
    refs: { read: ["a"], proposed: [], skills: [], materials: [] },
  });
  // A time with a +08:00 offset and no milliseconds is not accepted as a workspace timestamp.
  const elsewhere = { ...checkpoint, createdAt: "2026-12-17T16:00:31+08:00" };
  expect(safeParse(conversationCheckpointSchema, elsewhere).success).toBe(false);
});
