import { expect, test, vi } from "vitest";
import { MemoryFileSystem } from "@/agent/standalone/environment/memory-file-system";
import { FileError } from "@/agent/standalone/results/errors";
import { err } from "@/agent/standalone/results/result";
import { parseCommandArgs, substituteArgs } from "./arguments";
import { formatSkillsForSystemPrompt } from "./skills";
import { loadSourcedPromptTemplates } from "./templates";

test("Markdown files load in order, and a bad one is only a warning", async () => {
  const fs = new MemoryFileSystem({ cwd: "/p" });
  const long = `${"x".repeat(59)}𠮷`;
  const files = {
    "0.md": "unreadable",
    "a.md": "---\r\ndescription: >-\r\n  续写\r\n  一章\r\n---\r\n\r\n写 $1\r\n",
    "B.md": `---\ndescription: 5\n---\n${long}`,
    "c.md": "---\nnever closed\n",
    "d.md": "---\na: [\n---\n",
    "e.MD": "",
    "sub/f.md": "",
  };
  for (const [path, text] of Object.entries(files)) await fs.writeFile(path, text);
  vi.spyOn(fs, "readTextFile").mockResolvedValueOnce(err(new FileError("aborted", "no", "")));
  const source = "user";
  const loaded = await loadSourcedPromptTemplates(fs, [{ path: ["missing", ".", "e.MD"], source }]);
  expect(loaded.promptTemplates.map(({ promptTemplate }) => promptTemplate)).toEqual([
    { name: "a", description: "续写 一章", content: "写 $1" },
    { name: "B", description: `${"x".repeat(59)}...`, content: long },
    { name: "c", description: "---", content: "---\nnever closed\n" },
  ]);
  expect(loaded.diagnostics).toMatchObject([
    { code: "read_failed", path: "/p/0.md", source },
    { code: "parse_failed", path: "/p/d.md", source },
  ]);
});

test("arguments are split outside quotes, and inserted as they are", () => {
  expect(parseCommandArgs(`a\t"b 'c"d "" e\nf 'g h`)).toEqual(["a", "b 'cd", "e\nf", "g h"]);
  const template = `$2|$4|$0|\${@:2}|\${@:2:1}|\${@:0}|$ARGUMENTS|$@`;
  expect(substituteArgs(template, ["x", "$&", "z"])).toBe("$&|||$& z|$&|x $& z|x $& z|x $& z");
});

test("skills are listed escaped, unless they are hidden from the model", () => {
  const skill = { name: "a&<", description: "&lt;'", filePath: "/s" };
  expect(formatSkillsForSystemPrompt([{ ...skill, disableModelInvocation: true }])).toBe("");
  expect(formatSkillsForSystemPrompt([skill])).toContain(
    "<name>a&amp;&lt;</name>\n    <description>&amp;lt;&apos;</description>",
  );
});
