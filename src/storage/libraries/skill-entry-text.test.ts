/*
 * Checks which new skill texts are kept unchanged and which get a generated header in front.
 */
import { expect, test } from "vitest";
import { formatNewSkillEntryMarkdown } from "./skill-entry-text";

test("a text that is a whole skill stays as it is, any other gets a header", () => {
  const header = '---\nname: "短 句"\ndescription: "写作 方法"\n---\n';
  const kept = [
    "---\nname: a\ndescription: b\n---\n正文",
    "---\r\ndescription: b\r\nname: a\r\n---\r\n正文",
  ];
  // In order: no header, a blank body, an empty description, and a description that comes only
  // after the header has closed.
  const headed = [
    "正文",
    "---\nname: a\ndescription: b\n---\n \n",
    "---\nname: a\ndescription:\n---\n正文",
    "---\nname: a\n---\n正文\n---\ndescription: b\n---\n",
  ];
  const format = (content: string) =>
    formatNewSkillEntryMarkdown("短  句", " 写作\n方法 ", content);
  for (const content of kept) expect(format(content)).toBe(content);
  for (const content of headed) expect(format(content)).toBe(header + content);
});
