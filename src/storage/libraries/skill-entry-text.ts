import { oneLine } from "@/domain/core/text/one-line";

/** A skill is found by the name and description in its header, so a new one always has them. */
export function formatNewSkillEntryMarkdown(
  title: string,
  libraryOverview: string,
  content: string,
): string {
  if (isWholeSkill(content)) return content;
  const description = oneLine(libraryOverview) || oneLine(`关于“${title}”的写作方法。`);
  const body = content.trim() === "" ? `# ${title}\n\n请在此补充可执行的写作方法。\n` : content;
  return [
    "---",
    `name: ${JSON.stringify(oneLine(title))}`,
    `description: ${JSON.stringify(description)}`,
    "---",
    body,
  ].join("\n");
}

function isWholeSkill(content: string): boolean {
  const [, header = "", body = ""] = /^\uFEFF?---\r?\n(.*?)\r?\n---\r?\n(.*)$/s.exec(content) ?? [];
  return (
    body.trim() !== "" &&
    /^name:[^\S\n]*\S/m.test(header) &&
    /^description:[^\S\n]*\S/m.test(header)
  );
}
