/*
 * Lets sync list, read and replace a work's conversations and read the proposals that belong to
 * them. Session calls go through the operation queue under the project's id, while revisions and
 * proposals are read outside it. Proposals are cached by path and checked against the file's
 * version, so unchanged ones aren't parsed again while they stay in the cache.
 */
import { byId } from "@/domain/core/lists/by-id";
import { grouped } from "@/domain/core/lists/grouped";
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
import type { AgentProposalRepository } from "@/storage/proposals/records/proposal-repository";
import type { ConversationSyncAccess, ConversationSyncTarget } from "./conversations/port";
import { hasPendingTransaction, type MobileSyncWorkspace } from "./workspace";

interface ConversationAccessOptions {
  readonly backend: FileTreeBackend;
  readonly queue: ProjectOperationQueue;
  readonly conversations: ProjectConversationRepository;
  readonly proposals: Pick<AgentProposalRepository, "select">;
  readonly workspace: Pick<MobileSyncWorkspace, "conversationTarget">;
}

/** In about UTF-16 units. A proposal holds whole texts, and a work may have thousands. */
const PROPOSAL_CACHE_BUDGET = 4_000_000;

/** The conversations of works for sync, each under its work's lock. */
export function createConversationSyncAccess({
  backend,
  queue,
  conversations,
  proposals,
  workspace,
}: ConversationAccessOptions): ConversationSyncAccess {
  /** Valid while the file's version is unchanged. */
  const known = new LruCache<{ version: string; proposal: AgentProposal }>(PROPOSAL_CACHE_BUDGET);

  /** Null for one that is missing or damaged. A failed read throws, or the session would be sent without it. */
  async function readProposal({ workspaceType, projectId }: ConversationSyncTarget, id: string) {
    // Includes the type and project, so one cache can serve several works without mixing their
    // proposals.
    const path = projectAgentProposalPath(workspaceType, projectId, id);
    // Taken before the text. If the file changes between the two reads, newer text is stored under
    // the older version, and the next call sees a mismatch and reads again; the other order could
    // keep old text as current.
    const version = await backend.fileVersion(path);
    if (version === null) return null;
    const cached = known.get(path);
    if (cached?.version === version) return cached.proposal;
    const text = await backend.read(path);
    const parsed = safeParse(agentProposalSchema, jsonIn(text));
    // Damaged files aren't cached, so they are read again on the next call.
    if (!parsed.success) return null;
    // The text's length stands for the entry's cost against the budget.
    known.put(path, { version, proposal: parsed.output }, text.length);
    return parsed.output;
  }

  return {
    target: (key) => workspace.conversationTarget(key),

    list: ({ workspaceType, projectId }) =>
      queue.enqueue(projectId, () => conversations.listSessions(workspaceType, projectId)),

    // Maps a reply's message id to strings such as "proposal_a 3", made from summaries without
    // loading the proposals. Sorting makes two results comparable whatever order the store
    // returned.
    async revisions({ workspaceType, projectId }) {
      const { summaries } = await proposals.select(workspaceType, projectId);
      const byReply = grouped(summaries, ({ assistantMessageId }) => assistantMessageId);
      return new Map(
        Array.from(byReply, ([reply, own]) => [
          reply,
          own.map(({ id, revision }) => `${id} ${revision}`).sort(),
        ]),
      );
    },

    readSession: ({ workspaceType, projectId }, id) =>
      queue.enqueue(projectId, () => conversations.readForExport(workspaceType, projectId, id)),

    read: ({ workspaceType: type, projectId }, ids) =>
      queue.enqueue(projectId, () =>
        conversations.readForSync(type, projectId, (id) => ids.has(id)),
      ),

    replace: ({ workspaceType: type, projectId }, raw, conversation) =>
      queue.enqueue(projectId, async () => {
        // Checked inside the queued task, so no other task queued for this project can come
        // between the check and the replacement. "busy" means nothing was replaced; "changed"
        // means that replaceForSync declined.
        if (await hasPendingTransaction(backend, projectRootPath(type, projectId))) return "busy";
        const isReplaced = await conversations.replaceForSync(type, projectId, raw, conversation);
        return isReplaced ? "applied" : "changed";
      }),

    async proposals(target, ids) {
      // Repeated ids are read once, and ids without the proposal prefix are dropped before they
      // can become part of a path.
      const valid = [...new Set(ids)].filter((id) => workspaceIdHasPrefix(id, "proposal"));
      const read = await mapConcurrently(valid, (id) => readProposal(target, id));
      // Missing, damaged and wrongly prefixed ids are simply absent from the result, so a caller
      // can't tell them apart.
      return byId(read.filter((proposal) => proposal !== null));
    },
  };
}
