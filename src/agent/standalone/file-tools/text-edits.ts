export interface TextEdit {
  readonly oldText: string;
  readonly newText: string;
}

export interface EditedText {
  /** Before and after, without a byte-order mark and with "\n" for every line break. */
  readonly baseContent: string;
  readonly newContent: string;
  /** The new content in the form that the file had. */
  readonly fileText: string;
}

const BYTE_ORDER_MARK = "\uFEFF";
const LINE_BREAK = /\r\n?|\n/g;

/** A file with mixed line endings gets its first one throughout. The path is for the errors. */
export function editFileText(text: string, edits: readonly TextEdit[], path: string): EditedText {
  const mark = text.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : "";
  const lineEnding = text.match(/\r\n?|\n/)?.[0] ?? "\n";
  const baseContent = withLineFeeds(text.slice(mark.length));
  const newContent = applyEdits(baseContent, edits, path);
  return { baseContent, newContent, fileText: mark + newContent.replaceAll("\n", lineEnding) };
}

/** Every edit is matched against the unedited text, exactly and once. */
function applyEdits(text: string, edits: readonly TextEdit[], path: string): string {
  const refusal = (index: number, reason: string) =>
    new Error(`Could not edit file: ${path}. edits[${index}].oldText ${reason}`);
  const regions = edits.map((edit, index) => {
    const oldText = withLineFeeds(edit.oldText);
    if (oldText === "") throw refusal(index, "is empty.");
    const start = text.indexOf(oldText);
    if (start < 0) {
      throw refusal(index, "was not found. It must match exactly, white space included.");
    }
    if (text.includes(oldText, start + 1)) {
      throw refusal(index, "occurs more than once. Add surrounding text to make it unique.");
    }
    return { index, start, end: start + oldText.length, newText: withLineFeeds(edit.newText) };
  });

  const pieces: string[] = [];
  let previous = { index: -1, end: 0 };
  for (const region of regions.sort((a, b) => a.start - b.start)) {
    if (region.start < previous.end) {
      throw refusal(region.index, `overlaps edits[${previous.index}]. Merge them into one edit.`);
    }
    pieces.push(text.slice(previous.end, region.start), region.newText);
    previous = region;
  }
  return [...pieces, text.slice(previous.end)].join("");
}

function withLineFeeds(text: string): string {
  return text.replace(LINE_BREAK, "\n");
}
