import { inOrder } from "@/domain/core/lists/in-order";
import type { LongWorkspaceFileReference } from "./files/long-files";
import { longReference, longStorageKey } from "./files/long-layout";
import {
  LONG_FORESHADOWING_BEAT_TYPE_LABELS,
  LONG_FORESHADOWING_STATUS_LABELS,
  type LongForeshadowing,
  type LongForeshadowingBeat,
} from "./foreshadowing";
import type { LongWorkspaceIndex } from "./long-index";
import {
  LONG_EXECUTION_STATUS_LABELS,
  type LongArc,
  type LongStoryEvent,
  type LongVolume,
} from "./plot";

const VIEW_PREFIX = "file_view:";
/** Together with the prefix, this is the longest valid file id. */
const VIEW_KEY_MAX_LENGTH = 150;

/** What has no file of its own, but can be opened and read like one. */
interface Viewable {
  readonly id: string;
  readonly render: () => string;
}

export function longStructureView(entityId: string, updatedAt: string): LongWorkspaceFileReference {
  return longReference(VIEW_PREFIX + viewKey(entityId), `long/.views/${entityId}.md`, updatedAt);
}

export function longStructureViews(index: LongWorkspaceIndex): LongWorkspaceFileReference[] {
  return viewables(index).map(({ id }) => longStructureView(id, index.updatedAt));
}

/** The text of a view, or nothing when the id names none. */
export function readLongStructureView(
  index: LongWorkspaceIndex,
  documentId: string,
): string | undefined {
  if (!documentId.startsWith(VIEW_PREFIX)) return undefined;
  const key = documentId.slice(VIEW_PREFIX.length);
  return viewables(index)
    .find(({ id }) => viewKey(id) === key)
    ?.render();
}

function viewKey(id: string): string {
  return id.length <= VIEW_KEY_MAX_LENGTH ? id : longStorageKey(id);
}

function viewables({ plot }: LongWorkspaceIndex): Viewable[] {
  const view =
    <T extends { readonly id: string }>(text: (entity: T) => string) =>
    (entity: T): Viewable => ({ id: entity.id, render: () => text(entity) });
  return [
    ...plot.volumes.map(view(volumeText)),
    ...plot.arcs.map(view(arcText)),
    ...plot.storyEvents.map(view(eventText)),
    ...plot.foreshadowing.map(view(threadText)),
    ...plot.foreshadowing.flatMap(({ beats }) => beats).map(view(beatText)),
  ];
}

function volumeText({ title, summary }: LongVolume): string {
  return `${blocks(`# ${title}`, summary)}\n`;
}

function arcText({ title, summary = "", outline }: LongArc): string {
  return `${blocks(`# ${title}`, summary, outline)}\n`;
}

function eventText({ title, summary, timeLabel, location }: LongStoryEvent): string {
  const time = `时间：${timeLabel || "未定"}`;
  return `${blocks(`# ${title}`, summary, time, `地点：${location || "未定"}`)}\n`;
}

function threadText(thread: LongForeshadowing): string {
  const beats = inOrder(thread.beats);
  return blocks(
    `# ${thread.title}`,
    "## 核心问题",
    thread.coreQuestion,
    "## 隐藏真相",
    thread.hiddenTruth ?? "",
    "## 预期读者效果",
    thread.expectedReaderEffect,
    `状态：${LONG_FORESHADOWING_STATUS_LABELS[thread.status]}`,
    ...beats.flatMap((beat) => [`## ${beat.order}. ${typeLabel(beat)}`, ...beatBlocks(beat)]),
  );
}

function beatText(beat: LongForeshadowingBeat): string {
  return `${blocks(`# ${typeLabel(beat)}`, ...beatBlocks(beat))}\n`;
}

const typeLabel = ({ type }: LongForeshadowingBeat) => LONG_FORESHADOWING_BEAT_TYPE_LABELS[type];

function beatBlocks({ note, plannedScope, status }: LongForeshadowingBeat): string[] {
  return [note, `计划范围：${plannedScope}`, `状态：${LONG_EXECUTION_STATUS_LABELS[status]}`];
}

function blocks(...texts: readonly string[]): string {
  return texts.join("\n\n");
}
