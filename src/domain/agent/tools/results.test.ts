/*
 * Checks that a tool result's details must match the one shape that their kind selects.
 */
import { expect, test } from "vitest";
import { safeParse } from "@/domain/core/schema";
import { writingAgentToolResultSchema } from "./results";

test("a result says what it was, and nothing it isn't", () => {
  const proposal = {
    schemaVersion: 1,
    kind: "proposal",
    proposalId: "proposal_1",
    proposalRevision: 1,
    summary: "改写",
    targetLane: "short:draft:draft",
  };
  const accepted = (details: object) =>
    safeParse(writingAgentToolResultSchema, { content: "", details }).success;
  expect(accepted(proposal)).toBe(true);
  expect(accepted({ ...proposal, proposalRevision: 0 })).toBe(false);
  expect(accepted({ schemaVersion: 1, kind: "none" })).toBe(true);
  // The kind selects the shape without the proposal's fields, so these become unknown keys and the
  // strict object refuses them.
  expect(accepted({ ...proposal, kind: "none" })).toBe(false);
});
