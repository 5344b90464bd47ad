import type { LongCreateInput } from "@/domain/agent/tools/long-vocabulary";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { LongChange } from "@/domain/proposals/planning/long/change";
import * as documents from "./documents";
import * as records from "./records";
import type { CreateRequest, PublicCreateIntent } from "./request";

type KindPlanner = readonly [idPrefix: string, plan: (request: CreateRequest) => LongChange];

const PLANNERS: Readonly<Record<LongCreateInput["kind"], KindPlanner>> = {
  worldbuilding_item: ["worlditem", documents.createWorldbuildingItem],
  character: ["character", documents.createCharacter],
  story_plot: ["storyplot", documents.createStoryPlot],
  chapter_card: ["chapter", documents.createChapter],
  continuity_world_reveals: ["chapter", documents.createWorldReveals],
  continuity_character: ["character", documents.createCharacterContinuity],
  volume: ["volume", records.createVolume],
  arc: ["arc", records.createArc],
  story_event: ["event", records.createEvent],
  event_connection: ["connection", records.createConnection],
  narrative_placement: ["placement", records.createPlacement],
  foreshadowing: ["foreshadow", records.createThread],
  foreshadowing_beat: ["beat", records.createBeat],
};

/** Plans a create in the form that the novel's tool produces: a kind, its meta and a text. */
export function planLongPublicCreate(
  index: LongWorkspaceIndex,
  { provisionalId: id, title, input, activeChapterId }: PublicCreateIntent,
  time: string,
): LongChange {
  const { kind, meta, content = "" } = input;
  const [idPrefix, plan] = PLANNERS[kind];
  if (!id.startsWith(`${idPrefix}_`)) throw new Error("创建对象 ID 与类型不匹配。");
  return plan({ index, id, title, meta, content, activeChapterId, time });
}
