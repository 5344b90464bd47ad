import { createEmptyConversation } from "@/domain/conversation/conversation";
import { serializeJson } from "@/domain/core/text/json-text";
import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import {
  assertWorkspaceStableId,
  createDeterministicWorkspaceIdFactory,
  type IdFactory,
} from "@/domain/core/workspace-ids";
import type { WorkspaceDocumentSelection, WorkspaceType } from "@/domain/core/workspace-records";

/** What the author chose for a new work. */
export interface ProjectTemplateInput {
  readonly projectId: string;
  readonly title: string;
  readonly genre: string;
  /** The time that everything in the work is given. */
  readonly now: string;
  readonly selectedModelId?: string;
  readonly idFactory?: IdFactory;
}

/** Everything that a new work holds, before anything of it is written. */
export interface ProjectTemplate<Manifest, Summary> {
  readonly projectId: string;
  readonly workspaceType: WorkspaceType;
  readonly rootPath: string;
  /** Folders that the work has even while they are empty. */
  readonly directories: readonly string[];
  /** Every text by its path in the work, the records included. */
  readonly files: ReadonlyMap<string, string>;
  readonly manifest: Manifest;
  readonly summary: Summary;
  readonly initialDocument: WorkspaceDocumentSelection;
  readonly tree: WorkspaceTreeNode;
}

/** Creates the numbered ids of a new work; the same order of calls gives the same ids. */
export function templateIds({ projectId, idFactory }: ProjectTemplateInput) {
  const factory = idFactory ?? createDeterministicWorkspaceIdFactory(projectId);
  return (kind: string): string => assertWorkspaceStableId(factory.next(kind), kind);
}

export function headingText(heading: string): string {
  return `# ${heading}\n\n`;
}

export function emptyConversationFile({ now, selectedModelId }: ProjectTemplateInput): string {
  return serializeJson(createEmptyConversation(now, selectedModelId));
}
