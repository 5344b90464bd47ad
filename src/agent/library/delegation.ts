import {
  BUILTIN_LIBRARY_MANAGER_IDS,
  BUILTIN_LIBRARY_MANAGER_NAMES,
} from "@/domain/agent/library-managers";
import type { WritingAgentRunRequest } from "@/domain/agent/run-request";
import { settingsForSelectedModel } from "@/domain/agent/run-settings";
import type { LibraryAgentProfile } from "@/domain/catalog/agent/settings";
import type { LibraryAgentWorkspaceSnapshot } from "@/domain/catalog/agent/snapshot";
import type { LibraryManagementRepository } from "@/domain/catalog/library/management";
import { type LibraryProposal, libraryWriteApprovalMode } from "@/domain/catalog/library/proposal";
import {
  type LibraryAddress,
  type LibrarySelection,
  libraryOverviewSelection,
} from "@/domain/catalog/library/selection";
import type { CatalogLibrarySnapshot } from "@/domain/catalog/registrations";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { QuillmereError } from "@/domain/core/app-error";
import { sha256Hex, utf8Encode } from "@/domain/core/sha256";
import type {
  DelegatedRun,
  LibraryDelegation,
  LibraryManagerDefinition,
  ManagerTask,
} from "./delegation-port";
import {
  type BoundLibrary,
  delegationParentPrompt,
  managerSystemPrompt,
  NO_WRITABLE_LIBRARY,
} from "./delegation-prompts";
import { nextToolState } from "./next-tool-state";
import { libraryUserPrompt } from "./prompts";
import type { LibraryAgentRunSpec } from "./run-spec";
import { LibraryProposalStager } from "./stager";
import { type EarlierToolState, textsOf } from "./tools/state";

export interface DelegationServices {
  readonly resources: {
    /** The libraries bound to a work at this moment, materials first. */
    loadBindings(projectId: string): Promise<readonly LibraryAddress[]>;
  };
  readonly libraries: LibraryManagementRepository;
  readonly now: () => string;
}

/** What is fixed when the writing run starts. */
interface DelegationScope {
  readonly projectId: string;
  readonly bound: readonly BoundLibrary[];
  readonly managers: readonly Manager[];
}

interface Manager extends LibraryManagerDefinition {
  readonly profile: LibraryAgentProfile;
}

/**
 * Nothing for a run outside any work, or when the author has switched all managers off. A manager
 * without a library that it may write could only refuse, so it is left out.
 */
export async function createLibraryDelegation(
  request: WritingAgentRunRequest,
  services: DelegationServices,
): Promise<LibraryDelegation | undefined> {
  if (!request.workspace) return undefined;
  const { resources, libraries } = services;
  const { projectId } = request.workspace;
  const bindings = await resources.loadBindings(projectId);
  const bound = bindings.length > 0 ? boundLibraries(bindings, await libraries.catalog()) : [];
  const { agents } = await libraries.loadSettings();
  const settings = await libraries.loadManagerSettings();
  const enabled = agents.filter(({ domain }) => settings[domain].enabled);
  const managers = enabled
    .filter(({ domain }) => bound.some((one) => one.domain === domain && !one.readOnly))
    .map((profile) => ({
      id: BUILTIN_LIBRARY_MANAGER_IDS[profile.domain],
      name: BUILTIN_LIBRARY_MANAGER_NAMES[profile.domain],
      domain: profile.domain,
      description: settings[profile.domain].description,
      profile,
    }));
  if (enabled.length === 0) return undefined;
  return new RunDelegation(request, { projectId, bound, managers }, services);
}

/** Without those that no longer exist. */
function boundLibraries(
  bindings: readonly LibraryAddress[],
  { materials, skills }: CatalogLibrarySnapshot,
): readonly BoundLibrary[] {
  return bindings.flatMap(({ domain, libraryId }) => {
    const library = (domain === "skill" ? skills : materials).find(({ id }) => id === libraryId);
    if (!library) return [];
    const readOnly = library.kind === "quillmere.skill-library" && library.isBuiltin;
    return { domain, libraryId, title: library.title, readOnly };
  });
}

class RunDelegation implements LibraryDelegation {
  readonly definitions: readonly LibraryManagerDefinition[];
  readonly parentPrompt: string;
  /** By library id: a later task sees the changes that still wait for the author. */
  private readonly earlierTasks = new Map<string, EarlierToolState>();

  constructor(
    private readonly request: WritingAgentRunRequest,
    private readonly scope: DelegationScope,
    private readonly services: DelegationServices,
  ) {
    this.definitions = scope.managers;
    this.parentPrompt =
      scope.managers.length > 0 ? delegationParentPrompt(scope.bound) : NO_WRITABLE_LIBRARY;
  }

  async prepare(task: ManagerTask): Promise<DelegatedRun> {
    const { runId, sessionId } = this.request;
    const { libraries, now } = this.services;
    const manager = this.scope.managers.find(({ id }) => id === task.subagentId);
    if (!manager) throw refusal("资料库管理子智能体未启用或运行通道不可用。");
    const selection = await this.writableTarget(manager, task.libraryId);
    const { document, context } = await libraries.load(selection);
    const ofSession = await libraries.loadProposals(selection, sessionId);
    if (task.signal.aborted) throw new QuillmereError("busy", "运行已停止。");
    if (document.readOnly) throw new QuillmereError("busy", "目标资料库已不可写。");

    const proposals = ofSession.filter((proposal) => proposal.runId === runId);
    const carried = this.carryToolState(context, proposals);
    const spec = this.runSpec(manager, task, carried);
    const assistantMessageId = `${runId}:assistant`;
    const { runSettings } = spec;
    const seenTexts = textsOf(carried.state);
    const stager = new LibraryProposalStager(libraries, now);
    return {
      spec,
      stage: (mutation, toolCallId) =>
        stager.stage(
          { selection, runId, sessionId, assistantMessageId, runSettings, seenTexts },
          mutation,
          `${spec.runId}:${toolCallId}`,
          task.signal,
        ),
    };
  }

  private async writableTarget(
    { domain }: Manager,
    libraryId: string | undefined,
  ): Promise<LibrarySelection> {
    if (!libraryId) {
      throw refusal("请先确定目标资料库并传入 library_id；不明确时由主智能体询问用户。");
    }
    const { bound, projectId } = this.scope;
    const isTarget = (library: LibraryAddress) =>
      library.domain === domain && library.libraryId === libraryId;
    if (!bound.some((library) => isTarget(library) && !library.readOnly)) {
      throw refusal("目标资料库不在本轮绑定的可写范围内。");
    }
    const bindings = await this.services.resources.loadBindings(projectId);
    if (!bindings.some(isTarget)) throw refusal("目标资料库已解除绑定，请重新运行。");
    return libraryOverviewSelection({ domain, libraryId });
  }

  private carryToolState(
    workspace: LibraryAgentWorkspaceSnapshot,
    proposals: readonly LibraryProposal[],
  ): EarlierToolState {
    const earlier = this.earlierTasks.get(workspace.libraryId);
    const carried = { workspace, state: nextToolState(workspace, earlier, proposals) };
    this.earlierTasks.set(workspace.libraryId, carried);
    return carried;
  }

  private runSpec(
    { id, name, profile }: Manager,
    { task, callId }: ManagerTask,
    { workspace, state }: EarlierToolState,
  ): LibraryAgentRunSpec {
    const { request } = this;
    const { sessionId, model } = request;
    const runId = `subrun_${sha256Hex(utf8Encode(`${request.runId}:${callId}`)).slice(0, 32)}`;
    const runSettings = settingsForSelectedModel(model, request.runSettings);
    const writeApprovalMode = libraryWriteApprovalMode(runSettings);
    return {
      delegatedMember: { id, name },
      workspace,
      sharedState: state,
      profile,
      writeApprovalMode,
      runId,
      sessionId,
      model,
      runSettings,
      toolCallPrefix: runId,
      history: [...request.history, this.authorRequest()],
      attachedSkills: profile.readAccess.skills.map((skill) => ({
        id: skill.id,
        title: skill.name,
        content: skill.content,
      })),
      systemPrompt: managerSystemPrompt(profile, workspace, writeApprovalMode),
      userMessage: libraryUserPrompt({ profile, workspace, runId, sessionId, prompt: task }),
    };
  }

  private authorRequest(): ChatMessage {
    const { runId, prompt: content } = this.request;
    const createdAt = this.services.now();
    return {
      id: `${runId}:request`,
      role: "user",
      status: "complete",
      content,
      createdAt,
      proposalIds: [],
    };
  }
}

function refusal(message: string): QuillmereError {
  return new QuillmereError("configuration", message);
}
