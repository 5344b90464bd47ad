/*
 * Plays the agent's side of a writing run without a model. A run first adds a reply to the stored
 * conversation, then stages intents under that reply, and finally decides on the resulting
 * proposals through the state port. Small builders supply the intents, and the evidence that an
 * edit needs. The storage is the shared state: texts, proposals and revisions are read from it at
 * the time of each call, so what a test sees depends on the decisions made before.
 */
import { composeProposals } from "@/application/compose-proposals";
import type { AppStorage } from "@/application/compose-storage";
import { revisionForContent } from "@/domain/agent/revisions";
import { agentTargetLane, type WritingAgentTarget } from "@/domain/agent/targets";
import type { LongCreateInput, LongEditMeta } from "@/domain/agent/tools/long-vocabulary";
import type {
  AgentReadResult,
  ProposalIntent,
  StageProposalRequest,
  ToolIntentOf,
} from "@/domain/agent/workspace-port";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { isLongCandidate } from "@/domain/proposals/candidate";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { memoryPlatform } from "@/platform/memory/platform";
import { smallNovel, WRITTEN_AT } from "../works/small-novel";
import { smallNovelManifest } from "../works/small-novel-manifest";
import { novelSeed } from "./novels";
import { appStorageOn } from "./workspace";

/**
 * Derived from the function, so the type follows when the run gains a method.
 */
export type AgentRun = Awaited<ReturnType<typeof agentRunOn>>;

/** A run on a stored work: it stages through the real stager, and decides through the state port. */
export async function agentRunOn(
  storage: AppStorage,
  workspaceType: WorkspaceType,
  projectId: string,
  runId = "run_1",
) {
  const { reader, candidates, stager, agentState } = composeProposals(storage);
  // The reply saved below and the staged proposals carry this same id, which ties them together. A
  // second run on the work needs another runId, or both replies would share one id.
  const assistantMessageId = `${runId}:assistant`;
  const { conversation } = await storage.conversations.readCurrent(workspaceType, projectId);
  const reply = { id: assistantMessageId, runId, content: "", createdAt: WRITTEN_AT };
  // Keeps the earlier messages and adds the reply with no proposals yet.
  await storage.conversations.save(workspaceType, projectId, {
    ...conversation,
    messages: [
      ...conversation.messages,
      { ...reply, role: "assistant", status: "complete", proposalIds: [] },
    ],
  });

  // Each staging gets its own tool call id, "call_1", then "call_2". The count starts anew with
  // each run object.
  let calls = 0;
  // Evidence and prepared writes are empty by default, which suits creations, deletions and
  // metadata edits; an edit of text passes them in others, as rewrite does.
  const stage = (intent: ProposalIntent, others: Partial<StageProposalRequest> = {}) =>
    stager.stage({
      runId,
      assistantMessageId,
      toolCallId: `call_${++calls}`,
      projectId,
      workspaceType,
      approvalMode: "request-approval",
      intent,
      evidence: [],
      preparedDocumentWrites: [],
      validationWarnings: [],
      ...others,
    });
  const text = async (target: WritingAgentTarget) => (await reader.read(projectId, target)).content;
  // Loads the revision at the moment of the decision, so a proposal object kept from before an
  // earlier decision can still be used; only its id counts.
  const reservation = async ({ id }: AgentProposal) => {
    const { revision } = await storage.agent.proposals.load(workspaceType, projectId, id);
    return { proposalId: id, proposalRevision: revision };
  };
  return {
    projectId,
    storage,
    reader,
    candidates,
    stage,
    text,
    /** `seen` is the text that the agent has read; the stored one unless given. */
    rewrite: async (target: WritingAgentTarget, content: string, seen?: string) =>
      stage(
        { tool: "edit", target, summary: "改写", change: { mode: "rewrite", content } },
        writeAfterRead(target, seen ?? (await text(target)), content),
      ),
    approve: async (proposal: AgentProposal) =>
      agentState.approveProposal(await reservation(proposal)),
    retry: async (proposal: AgentProposal) => agentState.retryProposal(await reservation(proposal)),
    reject: async (proposal: AgentProposal) =>
      agentState.rejectProposal(await reservation(proposal)),
    // Undoing is a discard at the state port, unlike the rejection above.
    undo: async (proposal: AgentProposal) =>
      agentState.discardProposal(await reservation(proposal)),
  };
}

/** A run on a novel in which every document holds its own id. */
export async function novelRun(novel: LongWorkspaceIndex = smallNovel()) {
  // The novel is created through one storage and run on a second one, which bootstraps first, like
  // an app that is started with the work already on the device.
  const device = memoryPlatform();
  await device.claimWorkspace();
  const seed = novelSeed(smallNovelManifest(), novel);
  // The seed covers only the documents, so the record files that the ledger's commits point to are
  // added, each with an empty JSON object.
  const records = novel.ledger.commits.map(({ recordFile }) => [recordFile.path, "{}"] as const);
  const files = new Map([...seed.files, ...records]);
  await appStorageOn(device).longProjects.create({ ...seed, files });
  const storage = appStorageOn(device);
  await storage.workspace.bootstrap();
  const run = await agentRunOn(storage, "long", novel.bookId);
  return {
    ...run,
    // The stored index, loaded anew at each call; compare it with the candidate to tell applied
    // changes from proposed ones.
    index: async () => (await storage.longProjects.load(novel.bookId)).index,
    /** The index with all that the run has proposed and nobody has refused. */
    candidateIndex: async () => {
      // The run id has to equal the default of agentRunOn, under which this run stages.
      const work = { runId: "run_1", projectId: novel.bookId, workspaceType: "long" } as const;
      const candidate = await run.candidates.load(work);
      // Narrows the type: only the candidate of a novel has the structure returned here.
      if (!isLongCandidate(candidate)) throw new Error("Expected a novel.");
      return candidate.structure;
    },
  };
}

/** What the tool gateway prepares for an edit of a text that was read. */
export function writeAfterRead(target: WritingAgentTarget, seen: string, finalContent: string) {
  // Marked as complete, so that it counts as a reading of the whole text and not of an excerpt.
  const read: AgentReadResult = {
    target,
    title: target.id,
    content: seen,
    revision: revisionForContent(seen),
    complete: true,
    diagnostics: [],
  };
  // The base is the text that was seen, not the stored one. With "旧" seen and "新" stored, the
  // write carries the revision of "旧", as if someone had typed in between.
  const base = { baseRevision: read.revision, beforeContent: seen };
  const write = { target, targetLane: agentTargetLane(target), title: read.title, finalContent };
  return { evidence: [read], preparedDocumentWrites: [{ ...write, ...base }] };
}

export function longCreate(
  kind: LongCreateInput["kind"],
  provisionalId: string,
  meta: LongCreateInput["meta"],
  content = "",
): ToolIntentOf<"create"> {
  // The object is known by its provisional id until it is created. The title comes from the
  // metadata, or is "新对象" when that has none.
  return {
    tool: "create",
    workspaceType: "long",
    entity: "long_object",
    provisionalId,
    parentId: null,
    title: meta.title ?? "新对象",
    summary: "新建",
    activeChapterId: null,
    input: { kind, meta, content },
  };
}

export function longMetaEdit(
  target: WritingAgentTarget,
  longMeta: LongEditMeta,
): ToolIntentOf<"edit"> {
  // The mode "metadata" carries no text; the changed fields travel beside it in longMeta, so no
  // document write has to be prepared.
  return { tool: "edit", target, summary: "修改", change: { mode: "metadata" }, longMeta };
}

export function deleting(target: WritingAgentTarget): ToolIntentOf<"delete"> {
  return { tool: "delete", target, summary: "删除" };
}
