/*
 * Refuses an edit after which a fact or an open loop of the ledger would name something that no
 * longer exists.
 */
import { QuillmereError } from "@/domain/core/app-error";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { subjectsByDomain } from "@/domain/novels/rules/projection-rules";

/** The index's schema refuses this too, but its failure reads as damaged data. */
export function assertLedgerSubjectsKept(
  before: LongWorkspaceIndex,
  after: LongWorkspaceIndex,
): void {
  const exists = subjectsByDomain(after);
  const { facts, openLoops } = after.ledger.projection;
  // Facts are searched first, and only the first loss is reported. An open loop whose subject is
  // null refers to nothing and can't lose it.
  const lost =
    facts.find(({ domain, subjectId }) => !exists[domain](subjectId)) ??
    openLoops.find(({ kind, subjectId }) => subjectId !== null && !exists[kind](subjectId));
  if (!lost) return;
  // The title has to come from the index before the edit, since the subject is gone afterwards.
  // Subjects without a title get a general wording.
  const subjects = [...before.worldbuilding, ...Object.values(before.plot).flat()];
  const subject = subjects.find(({ id }) => id === lost.subjectId);
  const name = subject && "title" in subject ? `“${subject.title}”` : "其中的内容";
  throw new QuillmereError("configuration", `连续性账本仍引用${name}，不能删除或覆盖。`);
}
