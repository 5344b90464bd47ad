/*
 * Defines how an agent points at one object of a work, and turns such a pointer into a string key.
 * A target is sorted first by `workspaceType` and then by `kind`, which decides the form of the id
 * and whether a document or chapter may be named. Short stories and scripts share one set of
 * kinds, novels have their own, and the two small builders at the end supply the fields common to
 * each set. The lane is then joined from the fields of a parsed target.
 */
import * as v from "valibot";
import { type RecordOf, rules } from "@/domain/core/schema";
import { prefixedWorkspaceIdSchema } from "@/domain/core/workspace-ids";
import type { WorkspaceType } from "@/domain/core/workspace-records";

/** The objects of a short story or script. */
const bookTargetSchema = v.variant("kind", [
  bookTarget("character_overview", {
    id: v.picklist(["character_design", "character_overview"]),
  }),
  bookTarget("character", { id: prefixedWorkspaceIdSchema("character") }),
  bookTarget("plot_stage", { id: prefixedWorkspaceIdSchema("stage") }),
  bookTarget("draft_section", {
    id: prefixedWorkspaceIdSchema("section"),
    document: v.picklist(["body", "character_state"]),
  }),
  // The root of all sections.
  bookTarget("draft", {
    id: v.literal("draft"),
    document: v.exactOptional(v.picklist(["body", "character_state"])),
  }),
]);

/** The objects of a novel. Kinds are tried in order, so the most frequent one comes first. */
const longTargetSchema = v.variant("kind", [
  longTarget("chapter", {
    id: prefixedWorkspaceIdSchema("chapter"),
    document: v.picklist([
      "card",
      "body",
      "character_state",
      "handoff",
      "foreshadowing_changes",
      "world_reveals",
    ]),
  }),
  longTarget("worldbuilding", {
    id: prefixedWorkspaceIdSchema("world"),
    document: v.picklist(["content", "overview"]),
  }),
  longTarget("worldbuilding_item", { id: prefixedWorkspaceIdSchema("worlditem") }),
  longTarget("character_overview", { id: v.literal("character_overview") }),
  v.pipe(
    longTarget("character", {
      id: prefixedWorkspaceIdSchema("character"),
      document: v.picklist(["core_profile", "relationships", "current_state", "history"]),
      // The document as it stood at the end of that chapter.
      chapterId: v.exactOptional(prefixedWorkspaceIdSchema("chapter")),
    }),
    rules(({ document, chapterId }, report) => {
      // Only these two documents have a state per chapter. "history" with "chapter_3" passes,
      // "relationships" with "chapter_3" is reported, and without a chapter all four documents
      // pass.
      const changesByChapter = document === "current_state" || document === "history";
      if (chapterId !== undefined && !changesByChapter) {
        report(["chapterId"], "A chapter may only qualify continuity documents.");
      }
    }),
  ),
  longTarget("book_line", { id: v.literal("book_line") }),
  longTarget("volume", { id: prefixedWorkspaceIdSchema("volume") }),
  longTarget("arc", { id: prefixedWorkspaceIdSchema("arc") }),
  longTarget("story_plot", { id: prefixedWorkspaceIdSchema("storyplot") }),
  longTarget("event", { id: prefixedWorkspaceIdSchema("event") }),
  longTarget("connection", { id: prefixedWorkspaceIdSchema("connection") }),
  longTarget("placement", { id: prefixedWorkspaceIdSchema("placement") }),
  longTarget("foreshadow", { id: prefixedWorkspaceIdSchema("foreshadow") }),
  longTarget("beat", { id: prefixedWorkspaceIdSchema("beat") }),
]);

/** The one object of a work that an agent reads, changes or deletes. */
export const writingAgentTargetSchema = v.variant("workspaceType", [
  longTargetSchema,
  bookTargetSchema,
]);
/**
 * A union of all kinds, so `document` and `chapterId` can be read only after narrowing to a kind
 * that has them.
 */
export type WritingAgentTarget = RecordOf<typeof writingAgentTargetSchema>;

/**
 * Tells "short" from "script", although both are parsed by the same schema. It compares the type
 * only and says nothing about whether the object exists in a given work.
 */
export function targetBelongsToWorkspace(
  target: WritingAgentTarget,
  workspaceType: WorkspaceType,
): boolean {
  return target.workspaceType === workspaceType;
}

/**
 * A wider view of a target, in which the fields that only some kinds have are optional. It lets
 * the lane be built without a case for each kind.
 */
interface LaneParts {
  readonly workspaceType: WorkspaceType;
  readonly kind: string;
  readonly id: string;
  readonly document?: string;
  readonly chapterId?: string;
}

/** The key of a target in maps and records: equal targets have equal lanes. */
export function agentTargetLane(target: WritingAgentTarget): string {
  // The annotation does the widening; TypeScript would not let `document` be taken from the bare
  // union, as some members lack it.
  const { workspaceType, kind, id, document, chapterId }: LaneParts = target;
  const lane = `${workspaceType}:${kind}:${id}`;
  // Absent parts are undefined and dropped by the filter, so no empty segment remains: a volume
  // ends after its id, while a character's state gives
  // "long:character:character_li:current_state:chapter=chapter_12". The whole draft and its "body"
  // get different lanes, "short:draft:draft" and "short:draft:draft:body". The order of the parts
  // is fixed, since another order would give the same target another key.
  return [lane, document, chapterId && `chapter=${chapterId}`].filter(Boolean).join(":");
}

/**
 * Has to stay a function declaration: the schemas above call it while the module loads, which
 * works only because declarations are hoisted. A `const` arrow function here would throw at
 * import.
 */
function bookTarget<Kind extends string, Entries extends v.ObjectEntries>(
  kind: Kind,
  entries: Entries,
) {
  // Kept inside the function for the same reason: a module constant at this place would not be
  // initialised yet when the schemas above are built.
  const workspaceType = v.picklist(["short", "script"]);
  // `entries` comes last, so an entry called `kind` or `workspaceType` would replace the common
  // one.
  return v.strictObject({ workspaceType, kind: v.literal(kind), ...entries });
}

/**
 * Counterpart for novels, and hoisted likewise. With "long" as the only type accepted, a kind
 * listed just for novels, such as "volume", can't be used in a short story.
 */
function longTarget<Kind extends string, Entries extends v.ObjectEntries>(
  kind: Kind,
  entries: Entries,
) {
  return v.strictObject({ workspaceType: v.literal("long"), kind: v.literal(kind), ...entries });
}
