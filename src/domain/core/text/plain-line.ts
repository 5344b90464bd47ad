import { oneLine } from "./one-line";

/** A Markdown text in one line for a preview, without the marks of its headings, lists, tables and emphasis. */
export function plainLine(markdown: string): string {
  const words = markdown
    .replace(/^[ \t]*(?:`{3,}.*|~{3,}.*|[|: \t]*-{3,}[-|: \t]*|\*{3,})$/gm, "") // fences and rules
    .replace(/^[ \t]*(?:(?:#{1,6}|>|[-*+])[ \t]+)+/gm, "")
    .replace(/^[ \t]*\|.*$/gm, (row) => row.replaceAll("|", " "))
    .replace(/!?\[([^[\]\n]*)\]\([^()\n]*\)/g, "$1")
    .replace(/(\*{1,3}|~~|`+)(?=\S)([^*~`\n]*[^*~`\s])\1/g, "$2");
  return oneLine(words);
}
