import * as v from "valibot";
import { agentRuntimeIdentifierSchema } from "@/domain/agent/fields";
import { wholeNumberSchema, workspaceTimestampSchema } from "@/domain/core/field-schemas";
import { byId } from "@/domain/core/lists/by-id";
import { areDistinct } from "@/domain/core/lists/distinct";
import { LruCache } from "@/domain/core/lru-cache";
import { type RecordOf, rules } from "@/domain/core/schema";
import { serializeJson } from "@/domain/core/text/json-text";
import { prefixedWorkspaceIdSchema } from "@/domain/core/workspace-ids";
import {
  AGENT_PROPOSAL_STATUSES,
  type AgentProposal,
  isActiveProposalStatus,
} from "@/domain/proposals/proposal";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { mapConcurrently } from "@/storage/files/map-concurrently";
import { ParsedFileCache } from "@/storage/files/parsed-file-cache";
import { readValidatedJson } from "@/storage/files/validated-json";

const CACHED_PROPOSALS = 256;

const SETTLED_AGENT_PROPOSAL_STATUSES = ["applied", "rejected"] as const;

const agentProposalSummarySchema = v.strictObject({
  id: prefixedWorkspaceIdSchema("proposal"),
  revision: wholeNumberSchema(1),
  runId: agentRuntimeIdentifierSchema,
  assistantMessageId: agentRuntimeIdentifierSchema,
  toolCallIds: v.pipe(v.array(agentRuntimeIdentifierSchema), v.minLength(1), v.maxLength(1000)),
  createdAt: workspaceTimestampSchema,
  hasWorkspaceBatch: v.boolean(),
  status: v.picklist(AGENT_PROPOSAL_STATUSES),
});
export type AgentProposalSummary = RecordOf<typeof agentProposalSummarySchema>;

const settledSummarySchema = v.strictObject({
  ...agentProposalSummarySchema.entries,
  status: v.picklist(SETTLED_AGENT_PROPOSAL_STATUSES),
});

/** Lets a listing skip settled proposals, whose files hold whole texts. The files always win. */
export const agentProposalIndexSchema = v.pipe(
  v.strictObject({
    schemaVersion: v.literal(1),
    settled: v.pipe(v.array(settledSummarySchema), v.maxLength(100_000)),
  }),
  rules(({ settled }, report) => {
    if (!areDistinct(settled.map(({ id }) => id))) {
      report(["settled"], "Duplicate proposal summary.");
    }
  }),
);

export type IncludeProposal = (summary: AgentProposalSummary) => boolean;

export interface ProposalSelection {
  /** One for every proposal that is readable or indexed. */
  readonly summaries: readonly AgentProposalSummary[];
  /** Every unsettled proposal, and the settled ones that were asked for. */
  readonly proposals: readonly AgentProposal[];
  readonly invalid: readonly { readonly proposalId: string }[];
}

/** Those of one work. */
export interface ProposalFiles {
  /** While the work is locked, nothing is written. */
  readonly isMutable: boolean;
  proposalPath(proposalId: string): string;
  read(proposalId: string): Promise<AgentProposal>;
}

export interface InventoryRequest extends ProposalFiles {
  readonly indexPath: string;
  readonly proposalIds: readonly string[];
  readonly include: IncludeProposal;
}

type SettledProposals = ReadonlyMap<string, AgentProposalSummary>;

/** Selects a work's proposals without opening the settled ones that nobody asked for. */
export class AgentProposalInventory {
  /**
   * By path. An entry counts only while its file has the same version. An unsettled proposal weighs
   * nothing: each step of a run selects all that wait.
   */
  private readonly cache = new LruCache<{ proposal: AgentProposal; version: string }>(
    CACHED_PROPOSALS,
  );

  private readonly indexes: ParsedFileCache<SettledProposals>;

  constructor(
    private readonly files: {
      readonly backend: FileTreeBackend;
      readonly writer: AtomicFileWriter;
    },
  ) {
    const { backend } = files;
    this.indexes = new ParsedFileCache(backend, async (path) =>
      byId((await readValidatedJson(backend, path, agentProposalIndexSchema)).settled),
    );
  }

  async select(request: InventoryRequest): Promise<ProposalSelection> {
    const { indexPath, proposalIds, include } = request;
    if (proposalIds.length === 0) return { summaries: [], proposals: [], invalid: [] };
    const indexed = await this.readIndex(indexPath);
    const summaries: AgentProposalSummary[] = [];
    const proposals: AgentProposal[] = [];
    const invalid: { proposalId: string }[] = [];
    for (const proposalId of proposalIds) {
      const known = indexed.get(proposalId);
      if (known && !include(known)) {
        summaries.push(known);
        continue;
      }
      // One damaged file must not hide the others: it is reported as invalid.
      const proposal = await this.readCached(request, proposalId).catch(() => null);
      if (!proposal) {
        invalid.push({ proposalId });
        continue;
      }
      const summary = agentProposalSummary(proposal);
      summaries.push(summary);
      if (!isSettledAgentProposalSummary(summary) || include(summary)) proposals.push(proposal);
    }
    const settled = summaries.filter(isSettledAgentProposalSummary);
    if (request.isMutable && !isIndexOf(indexed, settled)) {
      await this.writeIndex(indexPath, settled);
    }
    return { summaries, proposals, invalid };
  }

  /** One that can't be read is left out. */
  async find(
    files: ProposalFiles,
    proposalIds: readonly string[],
  ): Promise<readonly AgentProposal[]> {
    const found = await mapConcurrently(proposalIds, (id) =>
      this.readCached(files, id).catch(() => null),
    );
    return found.filter((proposal) => proposal !== null);
  }

  private async readCached(files: ProposalFiles, proposalId: string): Promise<AgentProposal> {
    const path = files.proposalPath(proposalId);
    const version = await this.files.backend.fileVersion(path);
    const cached = this.cache.get(path);
    if (cached?.version === version) return cached.proposal;
    const proposal = await files.read(proposalId);
    const weight = isSettledAgentProposalSummary(proposal) ? 1 : 0;
    // In a locked work, an old proposal waits for its rewrite, for which it must be read again.
    if (version !== null && files.isMutable) {
      this.cache.put(path, { proposal, version }, weight);
    }
    return proposal;
  }

  /** A missing or damaged index counts as empty, and is rebuilt from the files. */
  private async readIndex(path: string): Promise<SettledProposals> {
    return (await this.indexes.read(path).catch(() => null)) ?? new Map();
  }

  private async writeIndex(path: string, settled: readonly AgentProposalSummary[]): Promise<void> {
    const text = serializeJson({ schemaVersion: 1, settled });
    await this.files.writer.write(path, text).catch(() => {}); // the next selection tries again
  }
}

function isIndexOf(indexed: SettledProposals, settled: readonly AgentProposalSummary[]): boolean {
  return (
    indexed.size === settled.length &&
    settled.every(({ id, revision, status }) => {
      const known = indexed.get(id);
      return known?.revision === revision && known.status === status;
    })
  );
}

export function agentProposalSummary(proposal: AgentProposal): AgentProposalSummary {
  const { id, revision, runId, assistantMessageId, toolCallIds, createdAt, status } = proposal;
  const hasWorkspaceBatch = Boolean(proposal.longOperationBatch ?? proposal.bookOperationBatch);
  return {
    id,
    revision,
    runId,
    assistantMessageId,
    toolCallIds,
    createdAt,
    hasWorkspaceBatch,
    status,
  };
}

export function isSettledAgentProposalSummary({
  status,
}: Pick<AgentProposalSummary, "status">): boolean {
  return !isActiveProposalStatus(status);
}
