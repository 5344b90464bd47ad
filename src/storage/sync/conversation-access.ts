import { byId } from "@/domain/core/lists/by-id";
import { LruCache } from "@/domain/core/lru-cache";
import { safeParse } from "@/domain/core/schema";
import { workspaceIdHasPrefix } from "@/domain/core/workspace-ids";
import { type AgentProposal, agentProposalSchema } from "@/domain/proposals/proposal";
import type { ProjectConversationRepository } from "@/storage/conversations/repository";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { projectAgentProposalPath, projectRootPath } from "@/storage/files/layout/project-paths";
import { mapConcurrently } from "@/storage/files/map-concurrently";
import type { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import { jsonIn } from "@/storage/files/validated-json";
import type { ConversationSyncAccess, ConversationSyncTarget } from "./conversations/port";
import { hasPendingTransaction, type MobileSyncWorkspace } from "./workspace";

interface ConversationAccessOptions {
  readonly backend: FileTreeBackend;
  readonly queue: ProjectOperationQueue;
  readonly conversations: ProjectConversationRepository;
  readonly workspace: Pick<MobileSyncWorkspace, "conversationTarget">;
}

/** In about UTF-16 units. A proposal holds whole texts, and a work may have thousands. */
const PROPOSAL_CACHE_BUDGET = 4_000_000;

/** The conversations of works for sync, each under its work's lock. */
export function createConversationSyncAccess({
  backend,
  queue,
  conversations,
  workspace,
}: ConversationAccessOptions): ConversationSyncAccess {
  /** Valid while the file's version is unchanged. Every sync needs each proposal's revision. */
  const known = new LruCache<{ version: string; proposal: AgentProposal }>(PROPOSAL_CACHE_BUDGET);

  /** Null for one that is missing or damaged. A failed read fails: it would change the session's marker. */
  async function readProposal({ workspaceType, projectId }: ConversationSyncTarget, id: string) {
    const path = projectAgentProposalPath(workspaceType, projectId, id);
    const version = await backend.fileVersion(path);
    if (version === null) return null;
    const cached = known.get(path);
    if (cached?.version === version) return cached.proposal;
    const text = await backend.read(path);
    const parsed = safeParse(agentProposalSchema, jsonIn(text));
    if (!parsed.success) return null;
    known.put(path, { version, proposal: parsed.output }, text.length);
    return parsed.output;
  }

  return {
    target: (key) => workspace.conversationTarget(key),

    read: ({ workspaceType, projectId }) =>
      queue.enqueue(projectId, () => conversations.readForSync(workspaceType, projectId)),

    replace: ({ workspaceType: type, projectId }, raw, conversation) =>
      queue.enqueue(projectId, async () => {
        if (await hasPendingTransaction(backend, projectRootPath(type, projectId))) return "busy";
        const isReplaced = await conversations.replaceForSync(type, projectId, raw, conversation);
        return isReplaced ? "applied" : "changed";
      }),

    async proposals(target, ids) {
      const valid = [...new Set(ids)].filter((id) => workspaceIdHasPrefix(id, "proposal"));
      const read = await mapConcurrently(valid, (id) => readProposal(target, id));
      return byId(read.filter((proposal) => proposal !== null));
    },
  };
}
