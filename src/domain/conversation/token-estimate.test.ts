import { expect, test } from "vitest";
import {
  CONSERVATIVE_TEXT_TOKEN_WEIGHTS,
  estimateChatMessagesTokens,
  estimateTextTokens,
} from "./token-estimate";

test.each([
  ["", 0, 0],
  ["abcd", 1, 1],
  ["abcde", 2, 2],
  ["他推门", 3, 5],
  ["\u007F\u0080", 2, 2],
  ["🐉", 1, 2],
  ["\uD83D\uD83D\uDC09\uDC09", 3, 5],
])("%j costs %i tokens, %i where it must not overflow", (text, usual, conservative) => {
  expect(estimateTextTokens(text)).toBe(usual);
  expect(estimateTextTokens(text, CONSERVATIVE_TEXT_TOKEN_WEIGHTS)).toBe(conservative);
});

test("a message costs what its text and each attachment cost, each rounded on its own", () => {
  const note = {
    id: "a",
    name: "a.md", // with the media type 17 characters
    size: 1,
    kind: "text",
    mediaType: "text/markdown",
    content: "x",
  } as const;
  const image = {
    id: "b",
    name: "photo.jpeg", // 20
    size: 1,
    kind: "image",
    mediaType: "image/jpeg",
    digest: "0".repeat(64),
    width: 1,
    height: 1,
  } as const;
  expect(
    estimateChatMessagesTokens([{ content: "" }, { content: "写", attachments: [note, image] }]),
  ).toBe(4 + (4 + 1) + (32 + 5 + 1) + (32 + 5 + 4096));
});
