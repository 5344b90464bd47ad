import { FILE_HEADERS_ONLY, formatPatch, type StructuredPatchHunk, structuredPatch } from "diff";

export interface EditDetails {
  /** For display: each line has its sign and its number, and "..." stands between distant changes. */
  readonly diff: string;
  /** In the unified diff format. */
  readonly patch: string;
  /** Counted from 1; absent when the edits changed nothing. */
  readonly firstChangedLine?: number;
}

export function describeEdit(path: string, before: string, after: string): EditDetails {
  const patch = structuredPatch(path, path, before, after, undefined, undefined, { context: 3 });
  const [first] = patch.hunks;
  return {
    diff: patch.hunks.map(numberedLines).join("\n...\n"),
    patch: formatPatch(patch, FILE_HEADERS_ONLY),
    ...(first && {
      firstChangedLine: first.newStart + first.lines.findIndex((line) => !line.startsWith(" ")),
    }),
  };
}

/** A removed line has its old number, the others their new one. */
function numberedLines({ oldStart, newStart, lines }: StructuredPatchHunk): string {
  let oldNumber = oldStart - 1;
  let newNumber = newStart - 1;
  return lines
    .filter((line) => !line.startsWith("\\")) // "\ No newline at end of file"
    .map((line) => {
      const sign = line.charAt(0);
      if (sign !== "+") oldNumber += 1;
      if (sign !== "-") newNumber += 1;
      return `${sign}${sign === "-" ? oldNumber : newNumber} ${line.slice(1)}`;
    })
    .join("\n");
}
