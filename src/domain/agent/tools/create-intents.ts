/*
 * Describes the creation of one object in a work and checks that its parts agree. The schema picks
 * a shape by `entity`, which settles the fields and the prefix of each related id.
 * `validateCreateIntent` then compares fields with each other, using a table of id prefixes and
 * kinds of work, and the parent that the relation fields imply. `agentCreateIntentSchema` joins
 * both steps; the bare shape is exported as well, for use inside a larger union.
 */
import * as v from "valibot";
import { agentDocumentTextSchema, agentWorkspaceTypeSchema } from "@/domain/agent/fields";
import { textSchema, trimmedTextSchema, workspaceTitleSchema } from "@/domain/core/field-schemas";
import { type RecordOf, type ReportIssue, rules } from "@/domain/core/schema";
import { prefixedWorkspaceIdSchema, workspaceStableIdSchema } from "@/domain/core/workspace-ids";
import {
  LongForeshadowingBeatTypeSchema,
  LongForeshadowingStatusSchema,
} from "@/domain/novels/foreshadowing";
import { LongEventConnectionTypeSchema } from "@/domain/novels/plot";
import { longCreateInputSchema } from "./long-vocabulary";

/**
 * Spread first in each variant, so that a variant can narrow a field, as `long_object` does with
 * `workspaceType`. `parentId` has to be present even when there is no parent, as null.
 */
const createFields = {
  tool: v.literal("create"),
  workspaceType: agentWorkspaceTypeSchema,
  // The id that the object gets once the author agrees.
  provisionalId: workspaceStableIdSchema,
  parentId: v.nullable(workspaceStableIdSchema),
  title: workspaceTitleSchema,
  summary: trimmedTextSchema(1, 10_000),
};

/**
 * The key may be left out, but not given as undefined.
 */
const initialTextSchema = v.exactOptional(agentDocumentTextSchema);

/** Without the cross-field rules: an enclosing schema must also call `validateCreateIntent`. */
export const createIntentByEntitySchema = v.variant("entity", [
  v.strictObject({
    ...createFields,
    workspaceType: v.literal("long"),
    entity: v.literal("long_object"),
    input: longCreateInputSchema,
    // In focus when the call was made.
    activeChapterId: nullableId("chapter"),
  }),
  v.strictObject({
    ...createFields,
    entity: v.literal("character"),
    characterTypeId: nullableId("chartype"),
    // `afterId` is the sibling before the new object; null puts it last.
    afterId: nullableId("character"),
    initialContent: initialTextSchema,
  }),
  v.strictObject({
    ...createFields,
    entity: v.literal("plot_stage"),
    description: textSchema(0, 20_000),
    afterId: nullableId("stage"),
    initialContent: initialTextSchema,
  }),
  v.strictObject({
    ...createFields,
    entity: v.literal("draft_section"),
    wordCountRequirement: textSchema(0, 1000),
    afterId: nullableId("section"),
    initialContent: initialTextSchema,
    initialCharacterState: initialTextSchema,
  }),
  v.strictObject({
    ...createFields,
    entity: v.literal("worldbuilding_item"),
    categoryId: prefixedWorkspaceIdSchema("world"),
  }),
  v.strictObject({ ...createFields, entity: v.literal("volume") }),
  v.strictObject({
    ...createFields,
    entity: v.literal("arc"),
    volumeId: prefixedWorkspaceIdSchema("volume"),
  }),
  v.strictObject({
    ...createFields,
    entity: v.literal("story_plot"),
    arcId: prefixedWorkspaceIdSchema("arc"),
  }),
  v.strictObject({
    ...createFields,
    entity: v.literal("chapter"),
    volumeId: prefixedWorkspaceIdSchema("volume"),
    primaryArcId: nullableId("arc"),
  }),
  v.strictObject({
    ...createFields,
    entity: v.literal("event"),
    storyPlotId: prefixedWorkspaceIdSchema("storyplot"),
  }),
  v.strictObject({
    ...createFields,
    entity: v.literal("connection"),
    fromEventId: prefixedWorkspaceIdSchema("event"),
    toEventId: prefixedWorkspaceIdSchema("event"),
    connectionKind: LongEventConnectionTypeSchema,
  }),
  v.strictObject({
    ...createFields,
    entity: v.literal("placement"),
    eventId: prefixedWorkspaceIdSchema("event"),
    chapterId: prefixedWorkspaceIdSchema("chapter"),
    purpose: trimmedTextSchema(1, 10_000),
    placementStatus: v.picklist(["planned", "written"]),
  }),
  v.strictObject({
    ...createFields,
    entity: v.literal("foreshadow"),
    foreshadowStatus: LongForeshadowingStatusSchema,
  }),
  v.strictObject({
    ...createFields,
    entity: v.literal("beat"),
    foreshadowId: prefixedWorkspaceIdSchema("foreshadow"),
    eventId: nullableId("event"),
    chapterId: nullableId("chapter"),
    beatKind: LongForeshadowingBeatTypeSchema,
  }),
]);

/** One object to be created, with its place among the others. */
export const agentCreateIntentSchema = v.pipe(
  createIntentByEntitySchema,
  rules((intent, report) => validateCreateIntent(intent, report)),
);
export type AgentCreateIntent = RecordOf<typeof agentCreateIntentSchema>;

type RelatedCreateIntent = Exclude<
  RecordOf<typeof createIntentByEntitySchema>,
  { readonly entity: "long_object" }
>;

interface EntityRule {
  readonly idPrefix: string;
  readonly book: boolean;
  readonly long: boolean;
}

/**
 * Keyed by each related entity, so one added to the schema does not compile until it has a row
 * here. The prefix can differ from the entity name: `plot_stage` takes `stage`, `story_plot` takes
 * `storyplot`.
 */
const ENTITY_RULES: Readonly<Record<RelatedCreateIntent["entity"], EntityRule>> = {
  character: { idPrefix: "character", book: true, long: true },
  plot_stage: { idPrefix: "stage", book: true, long: false },
  draft_section: { idPrefix: "section", book: true, long: false },
  worldbuilding_item: { idPrefix: "worlditem", book: false, long: true },
  volume: { idPrefix: "volume", book: false, long: true },
  arc: { idPrefix: "arc", book: false, long: true },
  story_plot: { idPrefix: "storyplot", book: false, long: true },
  chapter: { idPrefix: "chapter", book: false, long: true },
  event: { idPrefix: "event", book: false, long: true },
  connection: { idPrefix: "connection", book: false, long: true },
  placement: { idPrefix: "placement", book: false, long: true },
  foreshadow: { idPrefix: "foreshadow", book: false, long: true },
  beat: { idPrefix: "beat", book: false, long: true },
};

/**
 * Reports each broken rule instead of stopping at the first, so one intent can yield several
 * issues.
 */
export function validateCreateIntent(
  intent: RecordOf<typeof createIntentByEntitySchema>,
  report: ReportIssue,
): void {
  // Its ids and parent are not compared here; its schema already limits it to `long` works.
  if (intent.entity === "long_object") return;
  const { idPrefix, book, long } = ENTITY_RULES[intent.entity];
  const inNovel = intent.workspaceType === "long";

  // The underscore belongs to the test: `arc_1` fits an arc, `arcade_1` does not.
  if (!intent.provisionalId.startsWith(`${idPrefix}_`)) {
    report(["provisionalId"], "Provisional id/entity mismatch.");
  }
  // Looks only at the flag for the work at hand. A volume in a book meets `book: false` and is
  // reported; a character passes in both kinds of work.
  if (inNovel ? !long : !book) {
    report(["entity"], "Create entity/workspace mismatch.");
  }
  // Both sides are booleans, so one comparison catches two mismatches: a novel's character without
  // a type, and a book's character with one.
  if (intent.entity === "character" && inNovel !== (intent.characterTypeId !== null)) {
    report(
      ["characterTypeId"],
      "Long-form characters require a character type; book characters do not.",
    );
  }
  // `parentId` repeats a relation stated elsewhere in the intent, and the two have to agree: a
  // chapter with `volumeId` `volume_1` and `parentId` `volume_2` is refused. An entity without a
  // parent needs null.
  if (intent.parentId !== parentOf(intent)) {
    report(["parentId"], "Parent/relation mismatch.");
  }
  if (intent.entity === "connection" && intent.fromEventId === intent.toEventId) {
    report(["toEventId"], "An event cannot connect to itself.");
  }
  // One of the two is enough, and both are allowed. The path is empty because the rule concerns
  // the pair, not one field.
  if (intent.entity === "beat" && intent.eventId === null && intent.chapterId === null) {
    report([], "A foreshadow beat needs an event or chapter.");
  }
}

/**
 * Reads the expected parent off the one relation field that counts as such. For a character this
 * can be null, which then demands a null `parentId`.
 */
function parentOf(intent: RelatedCreateIntent): string | null {
  switch (intent.entity) {
    case "character":
      return intent.characterTypeId;
    case "worldbuilding_item":
      return intent.categoryId;
    case "arc":
    case "chapter":
      return intent.volumeId;
    case "story_plot":
      return intent.arcId;
    case "event":
      return intent.storyPlotId;
    case "beat":
      return intent.foreshadowId;
    // Not only volumes and other top-level objects: connections and placements point at events or
    // chapters, but have none of them as parent.
    default:
      return null;
  }
}

/**
 * A function declaration, because the schemas above call it while the module loads, when a `const`
 * would not be initialised yet. The key stays required, so the lack of a relation is stated as
 * null.
 */
function nullableId(prefix: string) {
  return v.nullable(prefixedWorkspaceIdSchema(prefix));
}
