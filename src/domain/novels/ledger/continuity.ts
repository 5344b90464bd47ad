/*
 * Valibot schemas describe the story facts a ledger holds, who knows them, which questions stay
 * open and what a chapter hands to the next. Each entry schema is wrapped in a capped list that
 * refuses duplicates within itself. The projection joins the lists and checks the references
 * between them, such as knowledge pointing at a listed fact. Every check reports through
 * `addIssue` with a path relative to its own schema, so one pass can name several bad entries.
 */
import * as v from "valibot";
import { trimmedTextSchema } from "@/domain/core/field-schemas";
import { seenBefore, validateUniqueValues } from "@/domain/core/lists/distinct";
import { type RecordOf, type ReportIssue, rules } from "@/domain/core/schema";
import { memoizedSchema } from "@/domain/core/schema-fast-path";
import {
  LongChapterCardIdSchema,
  LongContinuityFactIdSchema,
  LongContinuityOpenLoopIdSchema,
  LongLedgerCommitIdSchema,
  LongStableIdSchema,
} from "@/domain/novels/long-ids";

/**
 * Both texts need at least one character after trimming, so a value of white space alone is
 * refused.
 */
const longTextSchema = trimmedTextSchema(1, 200_000);
const shortTextSchema = trimmedTextSchema(1, 4000);

/** Which commit set an entry, and the words in the text that prove it. */
const sourceEntries = {
  sourceCommitId: LongLedgerCommitIdSchema,
  sourceChapterCardId: LongChapterCardIdSchema,
  evidence: shortTextSchema,
};

/**
 * Open-loop kinds spread this list too, so a domain added here also becomes a valid loop kind.
 */
const LONG_CONTINUITY_DOMAINS = [
  "character",
  "relationship",
  "world",
  "plot",
  "foreshadowing",
] as const;
const LongContinuityDomainSchema = v.picklist(LONG_CONTINUITY_DOMAINS);

/**
 * The ban on NUL also protects the uniqueness key in the fact list, which joins its parts with
 * that character.
 */
const LongContinuityFactFieldSchema = v.pipe(
  trimmedTextSchema(1, 160),
  v.check((field) => !/[\r\n\0]/.test(field), "Continuity fact fields must use one safe line."),
);

/**
 * The source fields are spread in flat, beside `value`. The record rules read
 * `after.sourceCommitId` directly and rely on that shape.
 */
export const LongContinuityFactSchema = v.strictObject({
  factId: LongContinuityFactIdSchema,
  domain: LongContinuityDomainSchema,
  subjectId: LongStableIdSchema,
  field: LongContinuityFactFieldSchema,
  value: longTextSchema,
  ...sourceEntries,
});
export type LongContinuityFact = RecordOf<typeof LongContinuityFactSchema>;

const LongContinuityFactListSchema = v.pipe(
  v.array(LongContinuityFactSchema),
  v.maxLength(200_000),
  rules((facts, addIssue) => {
    // Both sets start empty on each validation and are filled only through `seenBefore`, so the
    // first holder of a key passes and later ones are reported.
    const ids = new Set<string>();
    const subjects = new Set<string>();
    facts.forEach(({ factId, domain, subjectId, field }, i) => {
      if (seenBefore(ids, factId)) {
        addIssue([i, "factId"], `Duplicate continuity fact id: ${factId}`);
      }
      // Normalizing makes an accented letter and its decomposed spelling the same field, while
      // case still counts: "Age" and "age" may stand side by side. This check is separate from the
      // id check, so an exact copy of a fact gets two issues.
      if (seenBefore(subjects, `${domain}\0${subjectId}\0${field.normalize()}`)) {
        addIssue([i, "field"], "Continuity facts must be unique by domain, subject id and field.");
      }
    });
  }),
);

const LONG_CONTINUITY_AUDIENCE_TYPES = ["reader", "character", "faction"] as const;
const LongContinuityAudienceTypeSchema = v.picklist(LONG_CONTINUITY_AUDIENCE_TYPES);

const LONG_CONTINUITY_KNOWLEDGE_LEVELS = [
  "unknown",
  "suspects",
  "believes",
  "knows",
  "misled",
] as const;
const LongContinuityKnowledgeLevelSchema = v.picklist(LONG_CONTINUITY_KNOWLEDGE_LEVELS);

/** Who knows or believes a fact. */
export const LongContinuityKnowledgeSchema = v.pipe(
  v.strictObject({
    factId: LongContinuityFactIdSchema,
    audienceType: LongContinuityAudienceTypeSchema,
    audienceId: v.nullable(LongStableIdSchema),
    level: LongContinuityKnowledgeLevelSchema,
    ...sourceEntries,
  }),
  rules((knowledge, addIssue) => validateKnowledgeAudience(knowledge, addIssue)),
);

/**
 * Just the two fields the audience check reads.
 */
export interface KnowledgeAudience {
  readonly audienceType: v.InferOutput<typeof LongContinuityAudienceTypeSchema>;
  readonly audienceId: string | null;
}

function validateKnowledgeAudience(
  { audienceType, audienceId }: KnowledgeAudience,
  addIssue: ReportIssue,
): void {
  // The two tests must agree. A reader with null gives true and true and passes; a reader with an
  // id, or a faction with null, gives unequal sides and is reported.
  if ((audienceType === "reader") !== (audienceId === null)) {
    addIssue(
      ["audienceId"],
      "Reader knowledge must use a null audience id; character and faction knowledge require one.",
    );
  }
  // Optional chaining turns a null id into a failed prefix test, so a character without an id is
  // reported here as well as above. Faction ids get no prefix test.
  if (audienceType === "character" && !audienceId?.startsWith("character_")) {
    addIssue(["audienceId"], "Character knowledge requires a stable character id.");
  }
}

/**
 * The cap is twice that of the fact list, since one fact may have several audiences.
 */
const LongContinuityKnowledgeListSchema = v.pipe(
  v.array(LongContinuityKnowledgeSchema),
  v.maxLength(400_000),
  rules((knowledge, addIssue) => {
    const audiences = new Set<string>();
    knowledge.forEach(({ factId, audienceType, audienceId }, i) => {
      // Null is mapped to one fixed key part, so two reader entries for `fact_1` collide. The
      // level is left out of the key: one audience cannot both suspect and know the same fact.
      if (seenBefore(audiences, `${factId}\0${audienceType}\0${audienceId ?? ""}`)) {
        addIssue([i], "Continuity knowledge must be unique by fact and audience.");
      }
    });
  }),
);

const LONG_CONTINUITY_OPEN_LOOP_KINDS = [
  ...LONG_CONTINUITY_DOMAINS,
  "knowledge",
  "continuity",
] as const;
const LongContinuityOpenLoopKindSchema = v.picklist(LONG_CONTINUITY_OPEN_LOOP_KINDS);

/**
 * Nothing in these schemas orders the statuses or restricts a change from one to another.
 */
const LONG_CONTINUITY_OPEN_LOOP_STATUSES = [
  "open",
  "progressing",
  "resolved",
  "abandoned",
] as const;
const LongContinuityOpenLoopStatusSchema = v.picklist(LONG_CONTINUITY_OPEN_LOOP_STATUSES);

/** A question or promise of the story that the ledger tracks until it is resolved. */
export const LongContinuityOpenLoopSchema = v.strictObject({
  loopId: LongContinuityOpenLoopIdSchema,
  kind: LongContinuityOpenLoopKindSchema,
  status: LongContinuityOpenLoopStatusSchema,
  detail: longTextSchema,
  subjectId: v.nullable(LongStableIdSchema),
  factId: v.nullable(LongContinuityFactIdSchema),
  ...sourceEntries,
});
export type LongContinuityOpenLoop = RecordOf<typeof LongContinuityOpenLoopSchema>;

const LongContinuityOpenLoopListSchema = v.pipe(
  v.array(LongContinuityOpenLoopSchema),
  v.maxLength(200_000),
  rules((loops, addIssue) => {
    // The ids keep the order of the loops, so the index handed to the path callback also points at
    // the right loop.
    const ids = loops.map(({ loopId }) => loopId);
    validateUniqueValues(ids, (i) => [i, "loopId"], "continuity open-loop id", addIssue);
  }),
);

/**
 * Serves two handoff lists, each checked on its own, so the same text may appear in both. An empty
 * list is valid.
 */
const handoffListSchema = v.pipe(
  v.array(shortTextSchema),
  v.maxLength(1024),
  rules((items, addIssue) => {
    const seen = new Set<string>();
    items.forEach((item, i) => {
      // Only the comparison uses the normalized text; the item itself is left as it was.
      if (seenBefore(seen, item.normalize())) {
        addIssue([i], "Continuity handoff lists cannot contain duplicates.");
      }
    });
  }),
);

/** What the next chapter must take over. */
export const LongContinuityHandoffSchema = v.strictObject({
  summary: longTextSchema,
  mustCarry: handoffListSchema,
  nextChapterConstraints: handoffListSchema,
  openLoops: v.pipe(
    v.array(LongContinuityOpenLoopIdSchema),
    v.maxLength(100_000),
    rules((ids, addIssue) => {
      validateUniqueValues(ids, (i) => [i], "continuity open-loop reference", addIssue);
    }),
  ),
});

/**
 * Spreading `entries` brings along the checks attached to each field. A rule piped onto the whole
 * handoff schema would not come with it and would have to be repeated here.
 */
const LongContinuityLatestHandoffSchema = v.strictObject({
  ...LongContinuityHandoffSchema.entries,
  chapterCardId: LongChapterCardIdSchema,
  commitId: LongLedgerCommitIdSchema,
});

const projectionSchema = v.pipe(
  v.strictObject({
    throughCommitId: v.nullable(LongLedgerCommitIdSchema),
    facts: LongContinuityFactListSchema,
    knowledge: LongContinuityKnowledgeListSchema,
    openLoops: LongContinuityOpenLoopListSchema,
    latestHandoff: v.nullable(LongContinuityLatestHandoffSchema),
  }),
  rules(({ throughCommitId, facts, knowledge, openLoops, latestHandoff }, addIssue) => {
    // A set keeps each lookup cheap, as up to 400,000 knowledge entries are tested against up to
    // 200,000 facts.
    const factIds = new Set(facts.map(({ factId }) => factId));
    knowledge.forEach(({ factId }, i) => {
      if (!factIds.has(factId)) {
        addIssue(
          ["knowledge", i, "factId"],
          "Continuity knowledge must reference a projected fact.",
        );
      }
    });
    // Everything below concerns the handoff, so a rule that must hold without one belongs above
    // this return.
    if (latestHandoff === null) return;
    const loopIds = new Set(openLoops.map(({ loopId }) => loopId));
    latestHandoff.openLoops.forEach((loopId, i) => {
      // Only the id must be present; a handoff may point at a loop whose status is resolved or
      // abandoned.
      if (!loopIds.has(loopId)) {
        addIssue(
          ["latestHandoff", "openLoops", i],
          "The latest continuity handoff must reference a projected open loop.",
        );
      }
    });
    // A handoff has a non-null commit id, so one stored beside a null `throughCommitId` is
    // reported too. With no handoff, the watermark may have any valid value.
    if (latestHandoff.commitId !== throughCommitId) {
      addIssue(
        ["latestHandoff", "commitId"],
        "The latest handoff commit must match the projection watermark.",
      );
    }
  }),
);

/**
 * What the ledger knows after the commit `throughCommitId`. Validation is memoized: there may be
 * tens of thousands of facts, and few edits touch them.
 */
export const LongContinuityProjectionSchema = memoizedSchema(projectionSchema);
export type LongContinuityProjection = RecordOf<typeof LongContinuityProjectionSchema>;

/**
 * Meets the rules above: there is no knowledge to look up, and the null handoff ends the check
 * early.
 */
export const EMPTY_LONG_CONTINUITY_PROJECTION = {
  throughCommitId: null,
  facts: [],
  knowledge: [],
  openLoops: [],
  latestHandoff: null,
} satisfies LongContinuityProjection;
