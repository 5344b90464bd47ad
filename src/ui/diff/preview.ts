import { textStart } from "@/domain/core/text/cut-text";
import type { LineDiffRow } from "@/domain/core/text/line-diff";

export type DiffPreviewRow =
  | { readonly kind: "omission"; readonly key: string; readonly count: number }
  | (LineDiffRow & { readonly key: string; readonly truncated: boolean });

const CONTEXT_ROWS = 2;
/** A whole chapter without a line break still fits; a longer line would take a phone too long. */
const MAX_LINE_LENGTH = 20_000;

/** Every changed line with its context; only unchanged lines are left out. */
export function agentDiffPreview(rows: readonly LineDiffRow[]): DiffPreviewRow[] {
  const near = new Set<number>(); // filled in ascending order
  rows.forEach(({ kind }, at) => {
    if (kind === "context") return;
    const last = Math.min(at + CONTEXT_ROWS, rows.length - 1);
    for (let row = Math.max(at - CONTEXT_ROWS, 0); row <= last; row++) near.add(row);
  });
  const kept = [...near];

  return kept.flatMap((at, place): DiffPreviewRow[] => {
    const row = rows[at];
    if (!row) return [];
    const count = at - (kept[place - 1] ?? -1) - 1;
    const text = textStart(row.text, MAX_LINE_LENGTH);
    const line = { ...row, key: `line:${at}`, text, truncated: text.length < row.text.length };
    return count > 0 ? [{ kind: "omission", key: `gap:${at}`, count }, line] : [line];
  });
}
