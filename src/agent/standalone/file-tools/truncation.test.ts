/*
 * Pins down which lines or characters survive a cut and which limit is named as its cause. Each
 * row runs the same text and options through both the head and the tail.
 */
import { expect, test } from "vitest";
import {
  type TruncationOptions,
  type TruncationResult,
  truncateHead,
  truncateLine,
  truncateTail,
} from "./truncation";

const shown = ({ content, truncatedBy }: TruncationResult) => `${content}|${truncatedBy}`;

// Three of the characters here take 3 bytes each, so 4 bytes hold no whole first line, yet the
// tail can still keep the last character.
test.each<[string, TruncationOptions, string, string]>([
  ["a\n", { maxLines: 1 }, "a\n|null", "a\n|null"],
  ["a\nb\nc", { maxLines: 2 }, "a\nb|lines", "b\nc|lines"],
  ["abc\ndef", { maxBytes: 5 }, "abc|bytes", "def|bytes"],
  ["abc\n", { maxBytes: 3 }, "abc|lines", "abc|lines"],
  ["一二三", { maxBytes: 4 }, "|bytes", "三|bytes"],
  ["a𠮷", { maxBytes: 3 }, "|bytes", "|bytes"],
  ["ab\uD800c", { maxBytes: 4, maxLines: 1 }, "|bytes", "\uFFFDc|lines"],
  ["ab", { maxBytes: 0 }, "|bytes", "|bytes"],
])("the head and the tail of %j within %j", (text, options, head, tail) => {
  expect(shown(truncateHead(text, options))).toBe(head);
  expect(shown(truncateTail(text, options))).toBe(tail);
});

test("a line is cut between characters", () => {
  // The second character takes two units, and a cut at 2 would split it.
  expect(truncateLine("a𠮷", 2)).toEqual({ text: "a... [truncated]", wasTruncated: true });
});
