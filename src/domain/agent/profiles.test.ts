/*
 * Tries the tool check with a full list, an empty one, a foreign tool and a repeated one.
 */
import { expect, test } from "vitest";
import {
  LONG_AGENT_PROFILE_V1,
  SHORT_AGENT_PROFILE_V1,
  toolsAreSupportedByProfile,
} from "./profiles";
import { WRITING_AGENT_TOOL_NAMES } from "./tools/names";

test("an agent gets its own tools, each once", () => {
  expect(toolsAreSupportedByProfile(LONG_AGENT_PROFILE_V1, WRITING_AGENT_TOOL_NAMES)).toBe(true);
  // An empty list passes, since it holds no name that could be refused.
  expect(toolsAreSupportedByProfile(SHORT_AGENT_PROFILE_V1, [])).toBe(true);
  expect(toolsAreSupportedByProfile(SHORT_AGENT_PROFILE_V1, ["list"])).toBe(false);
  expect(toolsAreSupportedByProfile(SHORT_AGENT_PROFILE_V1, ["read", "read"])).toBe(false);
});
