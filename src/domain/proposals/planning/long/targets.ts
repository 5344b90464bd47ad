import type { LongRecordKind } from "@/domain/novels/index-records/records";
import type { LongTarget } from "@/domain/proposals/batches/novel-targets";

export type TargetOf<Kind extends LongTarget["kind"]> = Extract<LongTarget, { kind: Kind }>;
export type ChapterDocument = TargetOf<"chapter">["document"];
export type ContinuityDocument = "current_state" | "history";

/** The kinds whose objects have one text, so that their targets name no document. */
export type SingleTextKind = LongRecordKind | "worldbuilding_item" | "story_plot";

export function objectTarget(kind: SingleTextKind, id: string): LongTarget {
  return { workspaceType: "long", kind, id };
}

export function chapterTarget(id: string, document: ChapterDocument): LongTarget {
  return { workspaceType: "long", kind: "chapter", id, document };
}

export function characterTarget(
  id: string,
  document: "core_profile" | "relationships",
): LongTarget {
  return { workspaceType: "long", kind: "character", id, document };
}

/** A character's state or history at the end of one chapter. */
export function continuityTarget(
  id: string,
  document: ContinuityDocument,
  chapterId: string,
): LongTarget {
  return { workspaceType: "long", kind: "character", id, document, chapterId };
}
