/*
 * Checks on a large generated novel that the pieces join to the exact text and that two small
 * edits leave nearly all pieces unchanged.
 */
import { expect, test } from "vitest";
import { serializeJson } from "@/domain/core/text/json-text";
import { generatedNovel } from "../../../tests/support/works/novel";
import { piecesOf } from "./text-pieces";

test("an edited index is whole, and has few new pieces", () => {
  const before = serializeJson(generatedNovel({ chapters: 1000, volumes: 10 }));
  const after = before.replace('"第 2 章"', '"灯塔的守夜人"').replace('"event_500"', '""');
  const known = new Set(piecesOf(before));
  const pieces = piecesOf(after);

  // Comparing to a boolean keeps a failure from printing both texts.
  expect(pieces.join("") === after).toBe(true);
  expect(pieces.length).toBeGreaterThan(15);
  expect(pieces.filter((piece) => !known.has(piece)).length).toBeLessThan(5);
});
