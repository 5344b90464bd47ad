/*
 * Turns ids of a novel's objects into the names its author knows, both inside running text and for
 * the first target of a proposal. A finder is made from one index, picks the names by kind and
 * then looks up the id. Callers choose their own fallback when it finds nothing: the id itself,
 * the title or the proposal's summary.
 */
import { byId } from "@/domain/core/lists/by-id";
import { cutText } from "@/domain/core/text/cut-text";
import { type LongObjectKind, longObjects } from "@/domain/novels/index-records/objects";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { longProposalIndexViews } from "./batches/durable-batch";
import {
  CHAPTER_DOCUMENT_LABELS,
  CHARACTER_DOCUMENT_LABELS,
  LONG_OBJECT_LABELS,
} from "./planning/long/locations";
import { documentTitle } from "./planning/titles";
import type { AgentProposal } from "./proposal";

type NamesById = ReadonlyMap<string, string>;
type FindName = (kind: string, id: string) => string | undefined;

const TITLE_MAX_LENGTH = 256;

/**
 * What the author calls the objects of a novel: texts by their titles ("归来"), records with their
 * kind before it ("分卷 潮", "事件连接 风暴").
 */
export function longObjectNames(index: LongWorkspaceIndex): FindName {
  // The names of a kind are gathered on the first request for it and kept, so a text with many
  // chapter ids builds that map once. The finder stays bound to its index; a changed index needs a
  // new finder.
  const names = new Map<LongObjectKind, NamesById>();
  return (kind, id) => {
    if (!isObjectKind(kind)) return undefined;
    const known = names.get(kind) ?? namesOf(index, kind);
    names.set(kind, known);
    return known.get(id);
  };
}

/**
 * Holds only the prefixes that differ from their kind; others, such as chapter, are used as the
 * kind directly.
 */
const KIND_OF_ID_PREFIX: Readonly<Record<string, LongObjectKind>> = {
  world: "worldbuilding",
  worlditem: "worldbuilding_item",
  storyplot: "story_plot",
};

/** A text with the names of a novel's objects in place of their ids. */
export function withObjectNames(text: string, index: LongWorkspaceIndex): string {
  const nameOf = longObjectNames(index);
  // The match must end in a word character, so in "chapter_a1." the full stop stays outside the
  // id. For "world_a1" the prefix world becomes worldbuilding; an unknown prefix or id leaves the
  // text unchanged.
  return text.replace(/([a-z]+)_[\w.:-]*\w/g, (id, prefix: string) => {
    return nameOf(KIND_OF_ID_PREFIX[prefix] ?? prefix, id) ?? id;
  });
}

/** What the author calls the first document or object that a proposal changes: "归来 · 正文". */
export function changedObjectName(proposal: AgentProposal): string {
  const { impactPreview, longOperationBatch: batch, summary } = proposal;
  const [changed] = impactPreview.affectedTargets;
  if (!changed) return summary;
  const { target, title } = changed;
  if (target.workspaceType !== "long" || !batch) return title;
  // Names come from the index after the batch, so a created or renamed object has its new name.
  // One that is no longer there falls back to the summary.
  const name = longObjectNames(longProposalIndexViews(batch).result)(target.kind, target.id);
  if (name === undefined) return summary;
  if (target.kind === "chapter") {
    return documentTitle(name, CHAPTER_DOCUMENT_LABELS[target.document]);
  }
  return target.kind === "character"
    ? documentTitle(name, CHARACTER_DOCUMENT_LABELS[target.document])
    : name;
}

function isObjectKind(kind: string): kind is LongObjectKind {
  // An own-property check keeps inherited names such as "toString", which may come from free text,
  // from passing as kinds.
  return Object.hasOwn(LONG_OBJECT_LABELS, kind);
}

function namesOf(index: LongWorkspaceIndex, kind: LongObjectKind): NamesById {
  const { storyEvents, foreshadowing, narrativePlacements, eventConnections } = index.plot;
  // A missing title becomes an empty string, and trimming then leaves the label alone, without a
  // trailing space.
  const ofRecord = (id: string, title = "") => {
    const name = `${LONG_OBJECT_LABELS[kind]} ${title}`.trim();
    return [id, cutText(name, TITLE_MAX_LENGTH)] as const;
  };
  const eventTitle = (eventId: string) => byId(storyEvents).get(eventId)?.title;
  switch (kind) {
    case "character":
      return new Map(index.characters.map(({ id, name }) => [id, name]));
    case "worldbuilding":
    case "worldbuilding_item":
    case "story_plot":
    case "chapter":
      return new Map(longObjects(index, kind).map(({ id, title }) => [id, title]));
    // Beats, placements and connections have no title used here, so they borrow one: a beat that
    // of its foreshadowing, a placement that of its event, a connection that of its source event.
    case "beat":
      return new Map(
        foreshadowing.flatMap(({ title, beats }) => beats.map(({ id }) => ofRecord(id, title))),
      );
    case "placement":
      return new Map(narrativePlacements.map((one) => ofRecord(one.id, eventTitle(one.eventId))));
    case "connection":
      return new Map(
        eventConnections.map((one) => ofRecord(one.id, eventTitle(one.sourceEventId))),
      );
    default:
      return new Map(longObjects(index, kind).map(({ id, title }) => ofRecord(id, title)));
  }
}
