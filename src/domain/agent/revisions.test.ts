/*
 * Pins down the format of a content revision and how revisions are compared: a single pair by kind
 * and value, and whole sets by target lane. The set comparison comes from the standalone module,
 * so its notion of equality is held to that of the agent's revisions here.
 */
import { expect, test } from "vitest";
import { revisionsMatch } from "@/domain/standalone/revisions";
import { isContentRevisionValue, sameAgentRevision } from "./revisions";

/**
 * Two digits repeated 32 times give the 64 that the pattern demands; one more is already refused.
 */
const DIGEST = "0a".repeat(32);
const content = (value: string, characterCount = 1) =>
  ({ kind: "content", value, characterCount }) as const;

test("a content revision is a lower-case digest of full length", () => {
  expect(isContentRevisionValue(`sha256:${DIGEST}`)).toBe(true);
  expect(isContentRevisionValue(`sha256:${DIGEST.toUpperCase()}`)).toBe(false);
  expect(isContentRevisionValue(`sha256:${DIGEST}0`)).toBe(false);
  // Without the `m` flag, `$` matches only at the very end of the text, so a trailing line break
  // fails.
  expect(isContentRevisionValue(`sha256:${DIGEST}\n`)).toBe(false);
});

test("revisions are compared by what they name, not by their counts", () => {
  expect(sameAgentRevision(content("a", 1), content("a", 2))).toBe(true);
  expect(
    sameAgentRevision({ kind: "structure", value: 1 }, { kind: "resource-bindings", value: 1 }),
  ).toBe(false);
});

test("two sets of revisions match lane by lane, in any order", () => {
  const one = { targetLane: "short:structure", revision: { kind: "structure", value: 1 } } as const;
  // Same lane and kind as `one`, but the string "1" must not pass for the number 1.
  const named = { ...one, revision: { kind: "structure", value: "1" } } as const;
  const other = { targetLane: "short:draft:draft", revision: content("a") };
  expect(revisionsMatch([one, other], [other, one])).toBe(true);
  expect(revisionsMatch([one], [one, other])).toBe(false);
  expect(revisionsMatch([one, other], [named, other])).toBe(false);
});
