import type { WritingAgentServiceV1 } from "@/agent/writing/service";
import type { AgentResourceStatePort, AgentStatePort } from "@/domain/agent/state-port";
import type { PlatformPromptAttachments } from "@/services/import/prompt-attachments";
import type { ModelSettingsService } from "@/services/models/settings-service";
import type { WebSearchSettingsService } from "@/services/web-search/settings-service";
import type { FileModelUsageLedger } from "@/storage/models/usage-ledger";
import type { CompositeWorkspaceRepository } from "@/storage/workspace/composite-workspace";
import type { RootContent } from "@/storage/workspace/legacy/root-content";
import type { ProjectMutationCoordinator } from "@/storage/workspace/project-changes";
import type { ProjectDocumentCoordinator } from "@/storage/workspace/project-documents";
import type { ProjectWorkspaceRepository } from "@/storage/workspace/project-workspace";
import type { UnsavedPreferencesJournal } from "@/storage/workspace/unsaved-preferences-journal";
import type { UnsavedTextJournal } from "@/storage/workspace/unsaved-text-journal";
import type { AgentQuestionService } from "./questions/service";
import type { AgentExecutionHost } from "./runs/execution/host";
import type { WorkspaceService } from "./workspace/service";

/** The feature services behind the store. Each slice takes the few that it uses. */
export interface QuillmereService {
  readonly workspace: WorkspaceService;
  readonly projects: Pick<ProjectWorkspaceRepository, "reloadLongProject">;
  /** Opens and saves the documents and conversations of works. */
  readonly documents: ProjectDocumentCoordinator;
  /** Changes the structure, titles and order of works. */
  readonly changes: ProjectMutationCoordinator;
  /** The text and conversation that are shown while no work is open. */
  readonly root: Pick<RootContent, "saveDocument" | "saveConversation">;
  readonly preferences: Pick<CompositeWorkspaceRepository, "savePreferences">;
  readonly textJournal: UnsavedTextJournal;
  readonly preferencesJournal: UnsavedPreferencesJournal;
  readonly models: ModelSettingsService;
  readonly modelUsage: FileModelUsageLedger;
  readonly webSearch: WebSearchSettingsService;
  readonly attachments: PlatformPromptAttachments;
  readonly agent: Pick<WritingAgentServiceV1, "run" | "stop">;
  readonly agentState: AgentStatePort;
  readonly resourceState: AgentResourceStatePort;
  readonly questions: AgentQuestionService;
  readonly executionHost: AgentExecutionHost;
}
