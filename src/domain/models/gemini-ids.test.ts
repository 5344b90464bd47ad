/*
 * Pins which part of a gateway's model id counts as the Gemini id, and which thinking levels
 * follow from it.
 */
import { expect, test } from "vitest";
import { gemini4ThinkingLevels, geminiModelId } from "./gemini-ids";

test.each([
  [{ modelId: "models/gemini-2.5-flash" }, "gemini-2.5-flash"],
  [{ modelId: "vendor_Gemini-Pro-gemini-3" }, "Gemini-Pro-gemini-3"],
  [{ modelId: "writer", requestModelId: "google:gemini-3-pro" }, "gemini-3-pro"],
  [{ modelId: "gemini-embedding-001" }, undefined],
  [{ modelId: "gemini-2.5-pro/latest" }, undefined],
  [{ modelId: "notgemini-3" }, undefined],
])("the Gemini id of %j is %s", (model, id) => {
  expect(geminiModelId(model)).toBe(id);
});

// Letter case and a gateway's prefix don't matter, but the variant must end at a separator or at
// the end of the id.
test.each([
  ["gemini-4-carbon:free", "high"],
  ["vendor/Gemini-4-Hydrogen-Preview", "xhigh"],
  ["gemini-4-hydrogenic", undefined],
])("the highest Gemini 4 level of %s is %s", (id, level) => {
  expect(gemini4ThinkingLevels(id)?.at(-1)).toBe(level);
});
