/*
 * Pins down the exact text that the header writer produces, first for texts without a header, then
 * for texts with one.
 */
import { expect, test } from "vitest";
import { writeMarkdownMetadataFields } from "./markdown-header";

/**
 * "$&" would be expanded if the name were used as a replacement string, so it proves that the name
 * is written literally. The empty description shows that an empty field still gets its line.
 */
const fields = { name: "$& 名", description: "" };

test.each([
  ["no header", "正文\n", "---\nname: $& 名\ndescription: \n---\n\n正文\n"],
  ["nothing at all", "", "---\nname: $& 名\ndescription: \n---\n\n"],
  ["CR LF anywhere", "a\nb\r\n", "---\r\nname: $& 名\r\ndescription: \r\n---\r\n\r\na\nb\r\n"],
  ["a byte order mark", "\uFEFF正文", "\uFEFF---\nname: $& 名\ndescription: \n---\n\n正文"],
])("a text with %s gets a new header", (_, text, expected) => {
  expect(writeMarkdownMetadataFields(text, undefined, fields)).toBe(expected);
});

test.each([
  [
    "the name in its place, the description at the end",
    "---\nname : 旧\ntags: a\n---\n",
    "---\nname: $& 名\ntags: a\ndescription: \n---\n",
  ],
  [
    "both at the end, beside keys that only look alike",
    "\uFEFF---\n  name: x\nnames: y\nName: z\n---\n",
    "\uFEFF---\n  name: x\nnames: y\nName: z\nname: $& 名\ndescription: \n---\n",
  ],
  [
    "only the first of a repeated key",
    "---\nname: 1\nname: 2\ndescription: 3\n---\n",
    "---\nname: $& 名\nname: 2\ndescription: \n---\n",
  ],
])("an existing header gets %s", (_, header, expected) => {
  // Holds a separator and a `name:` line of its own, which must survive because they lie behind
  // `headerEnd`.
  const body = "---\n正文\nname: 正文\n";
  expect(writeMarkdownMetadataFields(header + body, header.length, fields)).toBe(expected + body);
});

test("a header takes the line breaks of the text, the body keeps its own", () => {
  // The only CR LF is in the body, yet it decides the line breaks of the whole header.
  const header = "---\nname: a\n---\n";
  expect(writeMarkdownMetadataFields(`${header}b\r\nc\n`, header.length, fields)).toBe(
    "---\r\nname: $& 名\r\ndescription: \r\n---\r\nb\r\nc\n",
  );
});
