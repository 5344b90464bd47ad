/*
 * Plans a delete in a book, either by removing an object with its documents or by emptying a text
 * that has to stay. Removal accepts no writes and builds a manifest without the object. Emptying
 * needs exactly one write, which clears the target, and then runs as an ordinary content edit.
 * Titles of removed documents are read from the manifest as it was before.
 */
import { agentTargetLane } from "@/domain/agent/targets";
import { numbered } from "@/domain/books/edits";
import type { BookProjectManifest } from "@/domain/books/manifest";
import { inOrder } from "@/domain/core/lists/in-order";
import { type BookDocumentWrite, clearsDocument } from "@/domain/proposals/book-batch";
import type { BookChange } from "./change";
import { planContentEdit } from "./edit";
import { type BookDocumentTarget, locateBookTarget } from "./locations";

/** Characters and sections go; the character text and a plot stage are only emptied. */
export function planBookDelete(
  manifest: BookProjectManifest,
  target: BookDocumentTarget,
  writes: readonly BookDocumentWrite[],
  time: string,
): BookChange {
  switch (target.kind) {
    case "character_overview":
      // In list format this target is only an overview beside the items, so deleting it is refused
      // in favour of deleting a specific item.
      if (manifest.characterStructure.format !== "text") {
        throw new Error("人物条目样式必须删除具体人物条目，不能删除人物概览。");
      }
      return clear(manifest, target, writes, time);
    case "plot_stage":
      return clear(manifest, target, writes, time);
    case "character":
      if (writes.length > 0) throw new Error("删除人物条目不能同时写入正文。");
      return deletion(manifest, withoutCharacter(manifest, target), target, []);
    case "draft_section": {
      if (writes.length > 0) throw new Error("删除正文小节不能同时写入正文。");
      // A section goes with both of its documents. The one not named becomes the cascade target:
      // deleting by body also lists character_state.
      const document = target.document === "body" ? "character_state" : "body";
      const result = withoutSection(manifest, target.id, time);
      return deletion(manifest, result, target, [{ ...target, document }]);
    }
  }
}

function clear(
  manifest: BookProjectManifest,
  target: BookDocumentTarget,
  writes: readonly BookDocumentWrite[],
  time: string,
): BookChange {
  const [write, ...others] = writes;
  // With no writes at all, write is undefined and its lane differs from the target's, so the first
  // test covers the empty list too.
  if (
    write?.targetLane !== agentTargetLane(target) ||
    others.length > 0 ||
    !clearsDocument(write)
  ) {
    throw new Error("清空人物总稿或剧情阶段必须携带当前正文 revision。");
  }
  return planContentEdit(manifest, target, writes, time);
}

function withoutCharacter(
  manifest: BookProjectManifest,
  target: BookDocumentTarget,
): BookProjectManifest {
  const { characterStructure: characters, documents } = manifest;
  // Text format does not end in an empty delete: deletion looks up the title next, and
  // locateBookTarget throws there.
  if (characters.format !== "list") return manifest;
  // The filter below compares object identity, which works because locateBookTarget returns the
  // very entry held in manifest.documents.
  const { reference } = locateBookTarget(manifest, target);
  return {
    ...manifest,
    characterStructure: { ...characters, items: withoutItem(characters.items, target.id) },
    documents: documents.filter((document) => document !== reference),
  };
}

function withoutSection(
  manifest: BookProjectManifest,
  sectionId: string,
  updatedAt: string,
): BookProjectManifest {
  const sections = withoutItem(manifest.draft.sections, sectionId);
  // Checked on the remaining list, so the last section cannot go. An unknown id passes when
  // sections remain, but fails in deletion at the title lookup.
  if (sections.length === 0) throw new Error("正文至少需要保留一个小节。");
  return { ...manifest, draft: { ...manifest.draft, sections, updatedAt } };
}

function withoutItem<T extends { readonly id: string; readonly order: number }>(
  items: readonly T[],
  id: string,
): readonly T[] {
  return numbered(inOrder(items.filter((item) => item.id !== id)));
}

function deletion(
  base: BookProjectManifest,
  result: BookProjectManifest,
  target: BookDocumentTarget,
  cascadeTargets: readonly BookDocumentTarget[],
): BookChange {
  // Titles come from base because the result no longer holds the target.
  return {
    manifest: result,
    operations: [{ kind: "delete", target, cascadeTargets }],
    documentWrites: [],
    impactTargets: [target, ...cascadeTargets].map((deleted) => ({
      target: deleted,
      title: locateBookTarget(base, deleted).title,
      effect: "delete",
    })),
  };
}
