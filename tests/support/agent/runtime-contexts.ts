import type {
  BookDirectorySnapshot,
  DirectorySnapshotEntry,
  LongDirectorySnapshot,
} from "@/domain/agent/directory-snapshot";
import type { WritingAgentRunRequest } from "@/domain/agent/run-request";
import type { WritingAgentRuntimeContext } from "@/domain/agent/runtime-context";
import { PROJECT_PREFIX, type WorkspaceType } from "@/domain/core/workspace-records";
import { modelConfig } from "../models/configs";

export function directoryEntry(
  id: string,
  title: string,
  changes: Partial<DirectorySnapshotEntry> = {},
): DirectorySnapshotEntry {
  return { id, title, order: 1, description: "", status: "enabled", ...changes };
}

/** Two plot stages, of which the second is switched off, and two sections, the first one open. */
export function bookDirectory(changes: Partial<BookDirectorySnapshot> = {}): BookDirectorySnapshot {
  return {
    kind: "book",
    stage: "draft",
    stageDescription: "",
    draftTitle: "正文",
    characterFormat: "text",
    characters: [],
    plotStages: [
      directoryEntry("stage_plot", "剧情设计", { description: "定下主线。" }),
      directoryEntry("stage_outline", "大纲", { status: "disabled" }),
    ],
    draftSections: [
      directoryEntry("section_1", "雨夜", { description: "两千字" }),
      directoryEntry("section_2", "天明"),
    ],
    activeDraftSectionId: "section_1",
    omittedCharacterCount: 0,
    omittedPlotStageCount: 0,
    omittedDraftSectionCount: 0,
    ...changes,
  };
}

/** A novel of 20 chapters whose window shows those at `positions`. */
export function longDirectory(
  positions: readonly number[] = [1, 2],
  activePosition?: number,
): LongDirectorySnapshot {
  const group = { totalCount: 1, omittedCount: 0 };
  const items = [directoryEntry("worlditem_tower", "灯塔")];
  const characters = [directoryEntry("character_lin", "林晚")];
  const arcs = [directoryEntry("arc_1", "归来")];
  return {
    kind: "long",
    worldbuilding: [
      { id: "world_rules", title: "规则", format: "text", items: [], ...group, totalCount: 0 },
      { id: "world_places", title: "地点", format: "list", items, totalCount: 3, omittedCount: 2 },
    ],
    characterGroups: [{ id: "protagonist", title: "主角", characters, ...group }],
    bookLineAvailable: true,
    volumes: [{ id: "volume_1", title: "潮", order: 1, arcs, ...group }],
    chapterWindow: positions.map((position) => ({
      ...directoryEntry(`chapter_${position}`, `第${position}章`),
      volumeId: "volume_1",
      primaryArcId: position === 1 ? "arc_1" : null,
      bookPosition: position,
      narrativeOrder: position,
      bodyStatus: position === 1 ? "written" : "empty",
      committed: false,
      active: position === activePosition,
    })),
    writtenChapterCount: 1,
    emptyChapterCount: 19,
    committedChapterCount: 0,
    omittedWorldbuildingCount: 0,
    omittedVolumeCount: 0,
    omittedChapterCount: 20 - positions.length,
    legalListScopes: [],
  };
}

export function runtimeContext(
  workspaceType: WorkspaceType,
  changes: Partial<WritingAgentRuntimeContext> = {},
): WritingAgentRuntimeContext {
  const none = { items: [], complete: true, omittedCount: 0, diagnostics: [] };
  return {
    schemaVersion: 1,
    agentId: workspaceType,
    projectId: `${PROJECT_PREFIX[workspaceType]}_sea`,
    workspaceType,
    title: "灯塔",
    genre: "悬疑",
    agentsMd: "多写动作。",
    structureRevision: { kind: "structure", value: 7 },
    resourceBindingsRevision: { kind: "resource-bindings", value: 0 },
    activeTarget: null,
    directory: workspaceType === "long" ? longDirectory() : bookDirectory(),
    materialResources: none,
    skillResources: none,
    pendingProposals: [],
    ...changes,
  };
}

/** A prompt in the work of `runtimeContext(workspaceType)`, or without a type in none. */
export function runRequest(
  workspaceType?: WorkspaceType,
  changes: Partial<WritingAgentRunRequest> = {},
): WritingAgentRunRequest {
  const workspace = workspaceType && {
    projectId: `${PROJECT_PREFIX[workspaceType]}_sea`,
    workspaceType,
    documentId: "doc_open",
  };
  return {
    runId: "run_1",
    sessionId: "session_1",
    agentTeamMode: "normal",
    webSearchEnabled: false,
    model: modelConfig("writer"),
    history: [],
    prompt: "写得更紧张",
    attachments: [],
    document: { content: "雨停了。", originalLength: 4, truncated: false },
    ...(workspace && { workspace }),
    ...changes,
  };
}
