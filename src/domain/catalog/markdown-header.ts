export interface MarkdownMetadata {
  readonly name: string;
  readonly description: string;
}

/**
 * Writes an entry's name and description into the "---" header at the head of its text, and leaves
 * everything else as it was. `headerEnd` is where the text's own header ends; without one, the text
 * gets a new header.
 */
export function writeMarkdownMetadataFields(
  text: string,
  headerEnd: number | undefined,
  { name, description }: MarkdownMetadata,
): string {
  const lineBreak = text.includes("\r\n") ? "\r\n" : "\n";
  const fields = { name: `name: ${name}`, description: `description: ${description}` };
  if (headerEnd === undefined) {
    const mark = text.startsWith("\uFEFF") ? "\uFEFF" : "";
    const header = [`${mark}---`, fields.name, fields.description, "---", "", ""].join(lineBreak);
    return header + text.slice(mark.length);
  }
  const lines = text.slice(0, headerEnd).split(/\r?\n/);
  const added = [
    ...replaceLine(lines, /^name\s*:/, fields.name),
    ...replaceLine(lines, /^description\s*:/, fields.description),
  ];
  lines.splice(lines.lastIndexOf("---"), 0, ...added);
  return lines.join(lineBreak) + text.slice(headerEnd);
}

/** Replaces the first line with the same key, or returns the line for the caller to add. */
function replaceLine(lines: string[], key: RegExp, line: string): string[] {
  const at = lines.findIndex((former) => key.test(former));
  if (at === -1) return [line];
  lines[at] = line;
  return [];
}
