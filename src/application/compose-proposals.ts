import { createWorkspaceStableId } from "@/domain/core/workspace-ids";
import { AgentResourceStateAdapter } from "@/storage/proposals/resource-state-port";
import { AgentResourceStorage } from "@/storage/proposals/resources/bindings";
import { AgentCatalogReader } from "@/storage/proposals/resources/catalog-reader";
import { AgentResourceGateway } from "@/storage/proposals/resources/gateway";
import { AgentProposalStager } from "@/storage/proposals/staging/stager";
import { AgentStatePortAdapter } from "@/storage/proposals/state-port";
import { AgentWorkspaceReader } from "@/storage/proposals/targets/reader";
import { AgentWorkspaceGatewayAdapter } from "@/storage/proposals/workspace-port";
import { projectSummaries } from "@/storage/workspace/projects/bootstrap";
import { loadProjectIdentity } from "@/storage/workspace/projects/identity";
import type { AppStorage } from "./compose-storage";

/** Builds the ports through which agents and the store reach the works, on the shared storage. */
export function composeProposals(storage: AppStorage) {
  const { files, agent, books, longProjects, conversations, registries, revisions } = storage;
  const loadProject = (projectId: string) => loadProjectIdentity(projectId, storage);
  const openDocument = () => storage.documents.currentSelection();

  const agentState = new AgentStatePortAdapter({
    ...files,
    storage: agent,
    books,
    novels: longProjects.records,
    conversationFiles: conversations.conversations.files,
    revisions,
    loadProject,
    openDocument,
    listProjects: async () => projectSummaries((await registries.bootstrap()).registry),
  });
  const reader = new AgentWorkspaceReader({
    backend: files.backend,
    queue: storage.queue,
    assertReadable: (projectId) => agent.assertMutable(projectId),
    loadLongProject: (projectId) => longProjects.load(projectId),
  });
  const stager = new AgentProposalStager({
    storage: agent,
    reader,
    revisions,
    queue: storage.queue,
    books,
    longProjects,
    createId: (prefix) => createWorkspaceStableId(prefix, storage.createToken()),
    now: files.now,
  });
  const works = {
    ...files,
    queue: storage.queue,
    assertMutable: (projectId: string) => agent.assertMutable(projectId),
  };
  const bindings = new AgentResourceStorage({ ...works, novels: longProjects.records });
  const catalog = new AgentCatalogReader({ ...works, catalogQueueKey: storage.catalogQueueKey });
  const resources = new AgentResourceGateway(bindings, catalog);
  const workspacePort = new AgentWorkspaceGatewayAdapter({
    ...works,
    books,
    longProjects,
    conversations,
    proposals: agent.proposals,
    targets: reader,
    resources,
    stager,
    openDocument,
  });
  const resourceState = new AgentResourceStateAdapter({
    bindings,
    catalog,
    resources,
    loadProject,
  });
  return { bindings, catalog, workspacePort, reader, stager, agentState, resourceState };
}
