import { textStart } from "@/domain/core/text/cut-text";
import type { LineDiffRow } from "@/domain/core/text/line-diff";

export type DiffPreviewRow =
  | { readonly kind: "omission"; readonly key: string; readonly count: number }
  | (LineDiffRow & { readonly key: string; readonly truncated: boolean });

const CONTEXT_ROWS = 2;
const MAX_LINE_LENGTH = 1000;

/** The changed lines with their context; beyond `limit`, only the first and the last ones. */
export function agentDiffPreview(rows: readonly LineDiffRow[], limit = 48): DiffPreviewRow[] {
  const near = new Set<number>(); // filled in ascending order
  rows.forEach(({ kind }, at) => {
    if (kind === "context") return;
    const last = Math.min(at + CONTEXT_ROWS, rows.length - 1);
    for (let row = Math.max(at - CONTEXT_ROWS, 0); row <= last; row++) near.add(row);
  });
  const half = Math.floor(limit / 2);
  const kept = [...near].filter(
    (_, place) => near.size <= limit || place < half || place >= near.size - half,
  );

  return kept.flatMap((at, place): DiffPreviewRow[] => {
    const row = rows[at];
    if (!row) return [];
    const count = at - (kept[place - 1] ?? -1) - 1;
    const text = textStart(row.text, MAX_LINE_LENGTH);
    const line = { ...row, key: `line:${at}`, text, truncated: text.length < row.text.length };
    return count > 0 ? [{ kind: "omission", key: `gap:${at}`, count }, line] : [line];
  });
}
