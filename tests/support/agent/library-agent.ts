import type { LibraryAgentRunSpec } from "@/agent/library/run-spec";
import { DEFAULT_LIBRARY_AGENT_PROFILES } from "@/domain/catalog/agent/defaults";
import {
  type LibraryAgentWorkspaceSnapshot,
  LibraryAgentWorkspaceSnapshotSchema,
} from "@/domain/catalog/agent/snapshot";
import { createShortWorkspaceContentRevision } from "@/domain/catalog/content-revision";
import { parse } from "@/domain/core/schema";
import { modelConfig } from "../models/configs";
import { required } from "../required";

/** An entry of a snapshot, by default in the stage "pacing". */
export function snapshotEntry(id: string, title: string, content: string, more: object = {}) {
  return {
    id,
    documentId: `material:lib:${id}`,
    title,
    stageId: "pacing",
    content,
    revision: createShortWorkspaceContentRevision(content),
    readOnly: false,
    ...more,
  };
}

/** A material library of plots with one entry, "rain". Fails when the changes make it invalid. */
export function librarySnapshot(
  changes: { readonly overview?: string; readonly [field: string]: unknown } = {},
): LibraryAgentWorkspaceSnapshot {
  const { overview = "收录桥段。" } = changes;
  return parse(LibraryAgentWorkspaceSnapshotSchema, {
    domain: "material",
    libraryId: "lib",
    title: "桥段",
    libraryType: "short",
    kind: "plot",
    overviewDocumentId: "material:lib:overview",
    overview,
    overviewRevision: createShortWorkspaceContentRevision(overview),
    readOnly: false,
    projectRevision: 3,
    entries: [snapshotEntry("rain", "雨夜", "雨下了一夜。\n天亮时雨停了。")],
    ...changes,
  });
}

export function libraryRunSpec(changes: Partial<LibraryAgentRunSpec> = {}): LibraryAgentRunSpec {
  const { workspace = librarySnapshot() } = changes;
  return {
    runId: "run",
    sessionId: "session",
    workspace,
    profile: required(
      DEFAULT_LIBRARY_AGENT_PROFILES.find((one) => one.domain === workspace.domain),
    ),
    model: modelConfig("test-model"),
    runSettings: { approvalMode: "request-approval", thinkingLevel: "off", temperature: 0.7 },
    history: [],
    userMessage: "整理一下",
    systemPrompt: "你管理资料库。",
    writeApprovalMode: "request-approval",
    ...changes,
  };
}
