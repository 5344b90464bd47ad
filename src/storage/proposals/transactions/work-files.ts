import type { WorkspaceType } from "@/domain/core/workspace-records";
import {
  PROJECT_AGENT_PROPOSALS_DIRECTORY,
  projectFilePath,
} from "@/storage/files/layout/project-paths";

/** Proposals, questions and intents all name their work this way. */
export interface Work {
  readonly workspaceType: WorkspaceType;
  readonly projectId: string;
}

/** Paths inside an intent are relative to the work's folder; the backend's are not. */
export function workFilePath({ workspaceType, projectId }: Work, file: string): string {
  return projectFilePath(workspaceType, projectId, file);
}

export function proposalFile(proposalId: string): string {
  return `${PROJECT_AGENT_PROPOSALS_DIRECTORY}/${proposalId}.json`;
}
