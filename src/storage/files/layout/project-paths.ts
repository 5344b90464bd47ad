/*
 * Turns the type and id of a work into the workspace paths of its files. Every path function ends
 * in `projectRootPath`, which checks the id and picks the parent folder by type, so a malformed or
 * mismatched id throws before there is a path. The file constants are relative to the work's
 * folder, and `pathInProject` binds such a name to a function that still needs type and id.
 */
import { assertWorkspaceStableId } from "@/domain/core/workspace-ids";
import {
  PROJECTS_FOLDER,
  projectMatchesWorkspaceType,
  type WorkspaceDocumentSelection,
  type WorkspaceType,
} from "@/domain/core/workspace-records";
import { joinWorkspacePath } from "@/storage/files/backend/file-tree-paths";

/**
 * Scripts lie here too, beside the short works, which is why the startup cleanup looks for both id
 * prefixes in this folder.
 */
export const CATALOG_PROJECTS_DIRECTORY = PROJECTS_FOLDER.short;
export const LONG_PROJECTS_DIRECTORY = PROJECTS_FOLDER.long;

/** What every work has in its folder. */
export const PROJECT_MANIFEST_FILE = "quillmere.json";
export const PROJECT_CONVERSATION_FILE = "conversation.json";
export const PROJECT_AGENTS_FILE = "AGENTS.md";
export const PROJECT_AGENT_RESOURCES_FILE = "agent-resources.json";
export const PROJECT_AGENT_PROPOSALS_DIRECTORY = "agent/proposals";
const PROJECT_AGENT_PROPOSAL_INDEX_FILE = "agent/proposal-index.json";
const PROJECT_AGENT_QUESTIONS_DIRECTORY = "agent/questions";

/** Changes under way; the next start finishes what a crash cut off. */
export const PROJECT_APPEND_INTENT_FILE = "transactions/append-intent.json";
export const PROJECT_AGENT_PROPOSAL_INTENT_FILE = "transactions/agent-proposal-intent.json";
export const PROJECT_AGENT_PROPOSAL_GENERATION_INTENT_FILE =
  "transactions/agent-proposal-generation-intent.json";

export function projectRootPath(type: WorkspaceType, projectId: string): string {
  // The id becomes a folder name as it stands, so its form is checked first: "../book_a" stops
  // here. The kind comes next, and "longbook_a" is refused as a short work.
  assertWorkspaceStableId(projectId);
  if (!projectMatchesWorkspaceType(projectId, type)) {
    throw new Error(`Project id does not match ${type}: ${projectId}`);
  }
  return joinWorkspacePath(PROJECTS_FOLDER[type], projectId);
}

export function projectFilePath(type: WorkspaceType, projectId: string, file: string): string {
  return joinWorkspacePath(projectRootPath(type, projectId), file);
}

export function selectionFilePath(
  selection: Pick<WorkspaceDocumentSelection, "workspaceType" | "projectId" | "documentPath">,
): string {
  return projectFilePath(selection.workspaceType, selection.projectId, selection.documentPath);
}

export const projectManifestPath = pathInProject(PROJECT_MANIFEST_FILE);
export const projectConversationPath = pathInProject(PROJECT_CONVERSATION_FILE);
export const projectAppendIntentPath = pathInProject(PROJECT_APPEND_INTENT_FILE);
export const projectAgentResourcesPath = pathInProject(PROJECT_AGENT_RESOURCES_FILE);
export const projectAgentProposalsDirectory = pathInProject(PROJECT_AGENT_PROPOSALS_DIRECTORY);
export const projectAgentProposalIndexPath = pathInProject(PROJECT_AGENT_PROPOSAL_INDEX_FILE);
export const projectAgentProposalIntentPath = pathInProject(PROJECT_AGENT_PROPOSAL_INTENT_FILE);
export const projectAgentProposalGenerationIntentPath = pathInProject(
  PROJECT_AGENT_PROPOSAL_GENERATION_INTENT_FILE,
);
export const projectAgentQuestionsDirectory = pathInProject(PROJECT_AGENT_QUESTIONS_DIRECTORY);

export function projectAgentProposalPath(
  type: WorkspaceType,
  projectId: string,
  proposalId: string,
): string {
  // The id must be of the proposal kind: "proposal_1" becomes "agent/proposals/proposal_1.json",
  // while "question_1" throws.
  const file = `${assertWorkspaceStableId(proposalId, "proposal")}.json`;
  return joinWorkspacePath(projectAgentProposalsDirectory(type, projectId), file);
}

export function projectAgentQuestionPath(
  type: WorkspaceType,
  projectId: string,
  questionId: string,
): string {
  const file = `${assertWorkspaceStableId(questionId, "question")}.json`;
  return joinWorkspacePath(projectAgentQuestionsDirectory(type, projectId), file);
}

/**
 * Keep this a function declaration: the constants above call it while the module loads, when a
 * `const` down here would not be initialised yet.
 */
function pathInProject(file: string) {
  return (type: WorkspaceType, projectId: string) => projectFilePath(type, projectId, file);
}
