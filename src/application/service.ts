import type { LibraryManagementService } from "@/agent/library/service";
import type { AgentQuestionBrokerV1 } from "@/agent/writing/questions/broker";
import type { WritingAgentServiceV1 } from "@/agent/writing/service";
import type { AgentResourceStatePort, AgentStatePort } from "@/domain/agent/state-port";
import type { LibraryManagementRepository } from "@/domain/catalog/library/management";
import type { ShortAnalysisService } from "@/services/analysis/service";
import type { HttpFeedbackGateway } from "@/services/community/feedback/gateway";
import type { PlatformFeedbackImages } from "@/services/community/feedback/images";
import type { MarketplaceService } from "@/services/community/marketplace/service";
import type { AgentTeamMarketplaceService } from "@/services/community/plaza/service";
import type { PlatformPromptAttachments } from "@/services/import/prompt-attachments";
import type { ManagedModelsService } from "@/services/models/managed/service";
import type { ModelSettingsService } from "@/services/models/settings-service";
import type { HttpAppAlertGateway } from "@/services/official/alert-gateway";
import type { DeviceSyncService } from "@/services/sync/service";
import type { AgentTeamService } from "@/services/teams/service";
import type { WebSearchSettingsService } from "@/services/web-search/settings-service";
import type { ReplaceableRecords } from "@/storage/files/replaceable-records";
import type { FileModelUsageLedger } from "@/storage/models/usage-ledger";
import type { CatalogCoordinator } from "@/storage/workspace/catalog-coordinator";
import type { CompositeWorkspaceRepository } from "@/storage/workspace/composite-workspace";
import type { RootContent } from "@/storage/workspace/legacy/root-content";
import type { ProjectSyncBlock } from "@/storage/workspace/ports";
import type { ProjectMutationCoordinator } from "@/storage/workspace/projects/changes";
import type { ProjectDocumentCoordinator } from "@/storage/workspace/projects/documents";
import type { ProjectWorkspaceRepository } from "@/storage/workspace/projects/workspace";
import type { UnsavedPreferencesJournal } from "@/storage/workspace/unsaved-preferences-journal";
import type { UnsavedTextJournal } from "@/storage/workspace/unsaved-text-journal";
import type { UnsentPromptsJournal } from "@/storage/workspace/unsent-prompts-journal";
import type { BuildFacts } from "./official/state";
import type { AgentExecutionHost } from "./runs/execution/host";
import type { WithSyncWrite } from "./sync/with-sync-write";
import type { WorkspaceService } from "./workspace/service";

/** The feature services behind the store. Each slice takes the few that it uses. */
export interface QuillmereService {
  /**
   * The start calls its bootstrap first and passes the result to recoverUnsaved, so that unsaved
   * text is back before the state is filled.
   */
  readonly workspace: WorkspaceService;
  /**
   * Offers the reload of a long work and nothing more; saving goes through documents, and
   * structural changes go through changes.
   */
  readonly projects: Pick<ProjectWorkspaceRepository, "reloadLongProject">;
  /** Opens and saves the documents and conversations of works. */
  readonly documents: ProjectDocumentCoordinator;
  /** Changes the structure, titles and order of works. */
  readonly changes: ProjectMutationCoordinator;
  /** The text and conversation that are shown while no work is open. */
  readonly root: Pick<RootContent, "saveDocument" | "saveConversation">;
  /**
   * Writes settings only. The loaded ones reach the state with the result of the bootstrap.
   */
  readonly preferences: Pick<CompositeWorkspaceRepository, "savePreferences">;
  /**
   * Given to the document persistence beside the slot that does the real save. Notes are there in
   * the instant the app leaves, while a save takes several asynchronous steps and may be cut off.
   */
  readonly textJournal: UnsavedTextJournal;
  /**
   * Carries a setting whose save was still under way when the app went. A change whose save failed
   * must leave no note here, or it would return at the next start.
   */
  readonly preferencesJournal: UnsavedPreferencesJournal;
  /** The way on from a record of the app itself that can't be read. */
  readonly records: ReplaceableRecords;
  /**
   * Read while the app starts, where prompts already in the state win over noted ones with the
   * same key. A prompt that was emptied must not come back from it.
   */
  readonly promptsJournal: UnsentPromptsJournal;
  /**
   * At the start it takes the loaded model settings and tells which models have credentials, along
   * with warnings that are shown beside those of the recovery.
   */
  readonly models: ModelSettingsService;
  readonly modelUsage: FileModelUsageLedger;
  readonly managedModels: ManagedModelsService;
  readonly appAlerts: HttpAppAlertGateway;
  readonly build: BuildFacts;
  /** Sync writes through the gate, which the store owns: the store calls this once. */
  createDeviceSync(withSyncWrite: WithSyncWrite): DeviceSyncService;
  readonly syncBlock: ProjectSyncBlock;
  readonly webSearch: WebSearchSettingsService;
  readonly agentTeams: AgentTeamService;
  /** Creates libraries, groups and entries. */
  readonly catalog: CatalogCoordinator;
  readonly libraryManagement: LibraryManagementRepository;
  /**
   * The store can start and stop a run, and needs no other part of the agent's service.
   */
  readonly libraryAgent: Pick<LibraryManagementService, "run" | "stop">;
  readonly marketplace: MarketplaceService;
  readonly agentTeamMarketplace: AgentTeamMarketplaceService;
  readonly feedback: HttpFeedbackGateway;
  readonly feedbackImages: PlatformFeedbackImages;
  readonly shortAnalysis: ShortAnalysisService;
  readonly attachments: PlatformPromptAttachments;
  readonly agent: Pick<WritingAgentServiceV1, "run" | "stop">;
  readonly agentState: AgentStatePort;
  readonly resourceState: AgentResourceStatePort;
  /**
   * Settling a question is all that the store may do here: it passes on the author's answer or
   * calls the question off.
   */
  readonly questions: Pick<AgentQuestionBrokerV1, "answer" | "cancel">;
  readonly executionHost: AgentExecutionHost;
}
