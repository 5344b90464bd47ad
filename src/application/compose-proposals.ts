/*
 * Connects the agents to the stored works by building readers, a proposal stager and the ports on
 * top of them. The parts depend on each other in order: `reader` and `candidates` feed the stager,
 * and all three feed the workspace port. Bindings and catalog likewise feed the resource gateway.
 * Locks, queue and repositories all come from `storage`; new ones here would not exclude the other
 * writers.
 */
import { createWorkspaceStableId } from "@/domain/core/workspace-ids";
import { AgentWorks } from "@/storage/proposals/context/works";
import { AgentResourceStateAdapter } from "@/storage/proposals/resource-state-port";
import { AgentResourceStorage } from "@/storage/proposals/resources/bindings";
import { AgentCatalogReader } from "@/storage/proposals/resources/catalog-reader";
import { AgentResourceGateway } from "@/storage/proposals/resources/gateway";
import { WorkCandidates } from "@/storage/proposals/staging/candidates";
import { AgentProposalStager } from "@/storage/proposals/staging/stager";
import { AgentStatePortAdapter } from "@/storage/proposals/state-port";
import { AgentWorkspaceReader } from "@/storage/proposals/targets/reader";
import { AgentWorkspaceGatewayAdapter } from "@/storage/proposals/workspace-port";
import { projectSummaries } from "@/storage/workspace/projects/bootstrap";
import { loadProjectIdentity } from "@/storage/workspace/projects/identity";
import type { AppStorage } from "./compose-storage";

/** Builds the ports through which agents and the store reach the works, on the shared storage. */
export function composeProposals(storage: AppStorage) {
  const { files, queue, catalogQueueKey, agent, books, longProjects, revisions } = storage;
  const { locks, proposals } = agent;
  const { conversations } = storage;
  const works = { ...files, locks, books, longProjects, conversations, proposals };
  const loadProject = (projectId: string) => loadProjectIdentity(projectId, storage);
  // Asked at each call, because the open document changes while these objects live on.
  const openDocument = () => storage.documents.currentSelection();

  const agentState = new AgentStatePortAdapter({
    ...files,
    storage: agent,
    works: new AgentWorks(works),
    books,
    novels: longProjects.records,
    conversationFiles: conversations.conversations.files,
    revisions,
    loadProject,
    openDocument,
    // Reads the registry at each call, so works created or deleted later are seen.
    listProjects: async () => projectSummaries((await storage.registries.bootstrap()).registry),
  });
  const reader = new AgentWorkspaceReader({
    backend: files.backend,
    locks,
    // The arrow function keeps `longProjects` as `this`, which passing the bare method would lose.
    loadLongProject: (projectId) => longProjects.load(projectId),
  });
  // The stager and the workspace port must share this instance, so that both work on the same
  // candidates.
  const candidates = new WorkCandidates({ proposals, locks, books, longProjects });
  const stager = new AgentProposalStager({
    storage: agent,
    candidates,
    reader,
    revisions,
    queue,
    // Takes a new token for each id, so ids with the same prefix still differ.
    createId: (prefix) => createWorkspaceStableId(prefix, storage.createToken()),
    now: files.now,
  });
  const bindings = new AgentResourceStorage({ ...files, locks, novels: longProjects.records });
  // Gets the key of the catalog lock with the queue, so that it can wait its turn behind library
  // operations.
  const catalog = new AgentCatalogReader({ ...files, queue, catalogQueueKey });
  const resources = new AgentResourceGateway(bindings, catalog);
  const workspacePort = new AgentWorkspaceGatewayAdapter({
    ...works,
    targets: reader,
    resources,
    candidates,
    stager,
  });
  const resourceState = new AgentResourceStateAdapter({
    bindings,
    catalog,
    resources,
    loadProject,
  });
  return {
    bindings,
    catalog,
    workspacePort,
    reader,
    candidates,
    stager,
    agentState,
    resourceState,
  };
}
