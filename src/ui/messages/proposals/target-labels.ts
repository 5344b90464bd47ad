import type { WritingAgentTarget } from "@/domain/agent/targets";
import { byId } from "@/domain/core/lists/by-id";
import { memoizeWeakly } from "@/domain/core/memoize-weakly";
import { LONG_FORESHADOWING_BEAT_TYPE_LABELS } from "@/domain/novels/foreshadowing";
import { longObjects } from "@/domain/novels/index-records/objects";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { longProposalIndexViews } from "@/domain/proposals/batches/durable-batch";
import type { LongTarget } from "@/domain/proposals/batches/novel-targets";
import {
  CHARACTER_DOCUMENT_LABELS,
  LONG_OBJECT_LABELS,
} from "@/domain/proposals/planning/long/locations";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { chapterProposalLabel } from "./chapter-labels";

const KIND_LABELS = {
  ...LONG_OBJECT_LABELS,
  character_overview: "人物概览",
  book_line: "全书故事线",
} as const;

const TITLED_KINDS = [
  "worldbuilding",
  "worldbuilding_item",
  "volume",
  "arc",
  "story_plot",
  "chapter",
  "event",
  "foreshadow",
] as const;

/** What the author calls a target. A novel's proposals store only its kind and id as the title. */
export function proposalTargetLabel(
  proposal: AgentProposal,
  { target, title }: { readonly target: WritingAgentTarget; readonly title: string },
): string {
  return target.workspaceType === "long" && proposal.longOperationBatch
    ? longTargetLabel(proposal, target)
    : title;
}

/** What the author calls the object itself, whichever of its documents is the target. */
export function proposalObjectName(
  proposal: AgentProposal,
  { target, title }: { readonly target: WritingAgentTarget; readonly title: string },
): string {
  if (target.workspaceType !== "long") return title;
  return objectNames(proposal).get(target.id) ?? KIND_LABELS[target.kind];
}

/** Such as "北境" or "阿青 · 核心档案"; the name of its kind when the proposal has no title for it. */
export function longTargetLabel(proposal: AgentProposal, target: LongTarget): string {
  const names = objectNames(proposal);
  const name = names.get(target.id) ?? KIND_LABELS[target.kind];
  switch (target.kind) {
    case "chapter":
      return chapterProposalLabel(proposal, target) ?? name;
    case "character":
      return joined(name, names.get(target.chapterId), CHARACTER_DOCUMENT_LABELS[target.document]);
    case "worldbuilding":
      return target.document === "overview" ? joined(name, "概览") : name;
    default:
      return name;
  }
}

/** Where the model wrote no summary, the tools made one from an id or a kind: this puts in the name. */
export function readableSummary(proposal: AgentProposal, summary: string): string {
  const [affected] = proposal.impactPreview.affectedTargets;
  if (affected?.target.workspaceType !== "long") return summary;
  const { target } = affected;
  if (/^新建[a-z_]+$/.test(summary)) return `新建${longTargetLabel(proposal, target)}`;
  return summary.replaceAll(target.id, () => proposalObjectName(proposal, affected));
}

/** A warning names the ledger commits that a delete drops by their ids. */
export function readableWarning(proposal: AgentProposal, warning: string): string {
  return warning.replace(/commit_[\w-]+/g, (id) => objectNames(proposal).get(id) ?? id);
}

/** By id, as they are after the change. Memoized by the record: a delete may name thousands. */
const objectNames = memoizeWeakly(
  ({ longOperationBatch: batch }: AgentProposal): ReadonlyMap<string | undefined, string> => {
    if (!batch) return new Map();
    const { base, result } = longProposalIndexViews(batch);
    return new Map([...namesIn(base), ...namesIn(result)]);
  },
);

function* namesIn(index: LongWorkspaceIndex): Iterable<readonly [id: string, name: string]> {
  for (const kind of TITLED_KINDS) {
    for (const { id, title } of longObjects(index, kind)) yield [id, title];
  }
  for (const { id, name } of index.characters) yield [id, name];
  for (const { id, sequence } of index.ledger.commits) yield [id, `第 ${sequence} 次`];
  for (const { title, beats } of index.plot.foreshadowing) {
    for (const { id, type } of beats) {
      yield [id, joined(title, `${LONG_FORESHADOWING_BEAT_TYPE_LABELS[type]}触点`)];
    }
  }
  // These have no title, and older proposals lack their event.
  const eventTitle = (id: string) => byId(index.plot.storyEvents).get(id)?.title;
  for (const { id, eventId } of index.plot.narrativePlacements) {
    yield [id, joined(eventTitle(eventId), KIND_LABELS.placement)];
  }
  for (const { id, sourceEventId, targetEventId } of index.plot.eventConnections) {
    const title = eventTitle(sourceEventId) ?? eventTitle(targetEventId);
    yield [id, joined(title, KIND_LABELS.connection)];
  }
}

function joined(...parts: readonly (string | undefined)[]): string {
  return parts.filter(Boolean).join(" · ");
}
