/*
 * Gathers what a writing agent is told at the start of a run: the work and its directory, the
 * active target, the bound resources, the writing instructions and the proposals still undecided.
 * The work is loaded first, by one of two loaders that return the same set of fields for books and
 * long novels, and the remaining parts are added to it. The finished record goes through the
 * schema before it is returned, so a run does not start from a malformed one.
 */
import {
  MAX_PENDING_PROPOSAL_SUMMARIES,
  PENDING_PROPOSAL_SUMMARY_MAX_LENGTH,
  type PendingAgentProposalSummary,
  type WritingAgentRuntimeContext,
  writingAgentRuntimeContextSchema,
} from "@/domain/agent/runtime-context";
import type { RuntimeContextRequest } from "@/domain/agent/workspace-port";
import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import { codePointCount } from "@/domain/core/text/code-points";
import { cutText } from "@/domain/core/text/cut-text";
import type { BookType } from "@/domain/core/workspace-records";
import type { AgentProposal } from "@/domain/proposals/proposal";
import type { AgentResourceGateway } from "@/storage/proposals/resources/gateway";
import { bookDirectory, bookTargetForDocument } from "./book";
import { longDirectory, longTargetForDocument } from "./long";
import type { AgentWorks } from "./works";

/** In code points. */
export const AGENTS_MD_BUDGET = 10_000;

export interface AgentRuntimeContextOptions {
  readonly works: AgentWorks;
  readonly resources: AgentResourceGateway;
}

/**
 * A function, so that the error is created only when a loader finds that the work does not match.
 */
const mismatch = () => new Error("作品身份与智能体上下文不匹配。");

/** Builds the snapshot of a work from which a run starts. It keeps nothing between calls. */
export class AgentRuntimeContextBuilder {
  constructor(private readonly options: AgentRuntimeContextOptions) {}

  /**
   * The steps run one after another, and a failure in one of them ends the build without a partial
   * context.
   */
  async build(request: RuntimeContextRequest): Promise<WritingAgentRuntimeContext> {
    const { works, resources } = this.options;
    const { projectId, workspaceType, activeDocumentId } = request;
    const work =
      workspaceType === "long"
        ? await this.loadLong(projectId, activeDocumentId)
        : await this.loadBook(projectId, workspaceType, activeDocumentId);
    const bound = await resources.describeForRun(projectId, workspaceType);
    const unsettled = await works.reviewableProposals(projectId, workspaceType);
    const agentsMd = (await works.loadAgentsMd(projectId, workspaceType)) ?? "";
    // Oversized instructions stop the run instead of being cut, since the agent would otherwise
    // follow incomplete rules without anyone noticing. Exactly 10,000 code points still pass.
    if (codePointCount(agentsMd) > AGENTS_MD_BUDGET) {
      throw new QuillmereError(
        "configuration",
        "作品写作方法超过 10,000 字符，不能启动写作智能体。",
      );
    }
    return parse(writingAgentRuntimeContextSchema, {
      schemaVersion: 1,
      agentId: workspaceType,
      projectId,
      workspaceType,
      ...work,
      agentsMd,
      resourceBindingsRevision: { kind: "resource-bindings", value: bound.bindingRevision },
      materialResources: bound.materials,
      skillResources: bound.skills,
      pendingProposals: pendingSummaries(unsettled),
    });
  }

  private async loadBook(projectId: string, type: BookType, activeDocumentId: string) {
    const manifest = await this.options.works.loadBook(projectId, type, mismatch);
    // The target is worked out once and also given to the directory, so the stage shown there
    // agrees with the active target.
    const activeTarget = bookTargetForDocument(manifest, activeDocumentId);
    return {
      title: manifest.title,
      genre: manifest.genre,
      structureRevision: { kind: "structure", value: manifest.revision },
      activeTarget,
      directory: bookDirectory(manifest, activeTarget),
    };
  }

  /**
   * A long novel takes its structure revision from the index, where a book takes it from the
   * manifest. The index's updatedAt is also the value that structure edits are checked against.
   */
  private async loadLong(projectId: string, activeDocumentId: string) {
    const { manifest, index } = await this.options.works.loadLong(projectId, mismatch);
    return {
      title: manifest.title,
      genre: manifest.genre,
      structureRevision: { kind: "structure", value: index.updatedAt },
      activeTarget: longTargetForDocument(index, activeDocumentId),
      directory: longDirectory(index, activeDocumentId),
    };
  }
}

/** Only the newest that the record takes: an author who never decides must not lock the agent out. */
export function pendingSummaries(
  proposals: readonly AgentProposal[],
): readonly PendingAgentProposalSummary[] {
  // A proposal being accepted still counts, as its change is not yet an established fact.
  const pending = proposals.filter(({ status }) => status === "pending" || status === "accepting");
  // Sorts a copy, so `pending` keeps its order. The sort is stable, so of two proposals with the
  // same time the later in the list counts as newer.
  const oldestFirst = pending.toSorted((a, b) => Date.parse(a.createdAt) - Date.parse(b.createdAt));
  // The dates decide which proposals stay, but the result keeps the order of the input. With a
  // limit of two and proposals from days 3, 1 and 2, those from days 3 and 2 remain, in that
  // order.
  const newest = new Set(oldestFirst.slice(-MAX_PENDING_PROPOSAL_SUMMARIES));
  return pending
    .filter((proposal) => newest.has(proposal))
    .map(({ id, revision, targetLane, summary, createdAt }) => ({
      id,
      revision,
      targetLane,
      summary: cutText(summary, PENDING_PROPOSAL_SUMMARY_MAX_LENGTH),
      factStatus: "pending-not-fact",
      createdAt,
    }));
}
