/*
 * Checks which strings count as runtime ids, and that creating one refuses unsafe parts.
 */
import { expect, test } from "vitest";
import { safeParse } from "@/domain/core/schema";
import { createAgentResourceRuntimeId } from "@/domain/standalone/catalog";
import { resourceRuntimeIdSchema } from "./resource-ids";

// Extra colons pass if some split gives two valid ids, as "lib" and "one:two". The last case has
// 1032 characters, within the total limit of 1034, so its 513-character entry id causes the
// refusal.
test.each([
  ["material:lib:entry", true],
  ["material:lib:one:two", true],
  ["skill:lib", false],
  ["skill:lib:", false],
  ["materials:lib:entry", false],
  ["material:lib:../entry", false],
  [`skill:${"a".repeat(512)}:${"b".repeat(512)}`, true],
  [`skill:${"a".repeat(512)}:${"b".repeat(513)}`, false],
])("the runtime id %s: %s", (id, taken) => {
  expect(safeParse(resourceRuntimeIdSchema, id).success).toBe(taken);
});

test("no runtime id is made of what could act as a path", () => {
  expect(createAgentResourceRuntimeId("skill", "lib", "entry")).toBe("skill:lib:entry");
  expect(() => createAgentResourceRuntimeId("skill", "lib", "a/b")).toThrow(
    "Invalid agent resource identifier.",
  );
});
