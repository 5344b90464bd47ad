/*
 * Gives the draft's sections new order values from a requested sequence of body document ids, once
 * that request has been checked against the current order.
 */
import { assertReorders, inOrder, type ReorderRequest } from "@/domain/core/lists/in-order";
import type { BookDraftDirectory, BookProjectManifest } from "./manifest";

/** Carries out a drag among the sections of a short story or script. */
export function reorderBookDraft(
  { draft }: BookProjectManifest,
  request: ReorderRequest,
): BookDraftDirectory {
  const sections = inOrder(draft.sections);
  assertReorders(
    sections.map(({ body }) => body.id),
    request,
  );
  // Positions count from 1: a request for [b, a] gives b 1 and a 2.
  const places = new Map(request.documentIds.map((id, position) => [id, position + 1]));
  return {
    ...draft,
    sections: sections
      .map((section) => ({ ...section, order: places.get(section.body.id) ?? section.order }))
      .sort((a, b) => a.order - b.order),
  };
}
