/*
 * Checks each tool call of the model, answers reads from the work as the run's waiting changes
 * leave it, and turns edits into proposals that the port stages. Calls come in through `execute`,
 * which dispatches by tool; everything that changes the work ends in `stage`, whose proposal is
 * then picked up by tool call id. What an agent has read is its own, while the changes made, the
 * material revisions and whether anything was proposed are shared with its forks. `startReply` has
 * to be called before the calls of each reply, since both the rule on reads and the one on
 * repeated creations depend on it.
 */
import { alreadyMade } from "@/agent/toolkit/repeated-changes";
import { isAutoApproval } from "@/agent/writing/prompts/approval";
import { renderLongList } from "@/domain/agent/reads/long-list";
import type { AgentApprovalMode } from "@/domain/agent/run-request";
import { agentTargetLane, type WritingAgentTarget } from "@/domain/agent/targets";
import { stagedProposalContentTargets } from "@/domain/agent/tools/content-counts";
import {
  toolIntentBelongsToWorkspace,
  type WritingAgentToolIntent,
  writingAgentToolIntentSchema,
} from "@/domain/agent/tools/intents";
import {
  type WritingAgentToolResult,
  writingAgentToolResultSchema,
} from "@/domain/agent/tools/results";
import type {
  AgentReadResult,
  AgentWorkspacePort,
  ProposalIntent,
  RunWork,
  ToolIntentOf,
} from "@/domain/agent/workspace-port";
import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import { UnchangedVolumeChapterOrder } from "@/domain/novels/changes/chapter-order";
import {
  UnchangedChapterMetadata,
  UnchangedCharacterMetadata,
} from "@/domain/novels/index-records/public-meta";
import { isLongRecordTarget, longRecordContent } from "@/domain/novels/index-records/records";
import { longProposalIndexViews } from "@/domain/proposals/batches/durable-batch";
import { isLongCandidate } from "@/domain/proposals/candidate";
import type { AgentProposalDocumentWrite } from "@/domain/proposals/changes";
import { longObjectNames } from "@/domain/proposals/object-names";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { assertRunning, whileRunning } from "./assert-running";
import { checkScreenplay, editText, isScriptBody } from "./edit-text";
import { MadeChanges, type NovelCreation } from "./made-changes";
import { listResult, noOpResult, proposalResult, readResult, resourceResult } from "./results";
import type { WritingAgentToolExecutor } from "./tool-executor";
import { WorkView } from "./work-view";

export interface ToolGatewayOptions extends RunWork {
  readonly approvalMode: AgentApprovalMode;
  /** Of the linked materials, by id, as the run's directory showed them. */
  readonly materialRevisions: ReadonlyMap<string, string>;
}

/** What a gateway shares with its forks. */
interface RunState {
  /**
   * Turns true with the first staged proposal and isn't set back here, not even when that proposal
   * is rejected. The views of all forks get it through the run state.
   */
  hasProposed: boolean;
  readonly materialRevisions: Map<string, string>;
  readonly made: MadeChanges;
}

interface ToolCall {
  readonly id: string;
  readonly signal: AbortSignal;
}

/** Executes the tool calls of one run against one work. It never writes the work: it proposes. */
export class AgentToolGatewayV1 implements WritingAgentToolExecutor {
  /**
   * Built anew for each fork, so one agent's read never lets another overwrite a text.
   */
  private readonly view: WorkView;
  /**
   * Keyed by tool call id and emptied by `consumeProposal`.
   */
  private readonly proposalByToolCall = new Map<string, AgentProposal>();
  /** What this agent was told is being saved, but for what it was told has failed. */
  private readonly beingSaved = new Set<string>();

  /**
   * Only the first gateway of a run uses the default state; a fork passes on the one it was made
   * from. The revisions are copied because queries update them and the options are read-only.
   */
  constructor(
    private readonly port: AgentWorkspacePort,
    private readonly options: ToolGatewayOptions,
    private readonly run: RunState = {
      hasProposed: false,
      materialRevisions: new Map(options.materialRevisions),
      made: new MadeChanges(),
    },
  ) {
    this.view = new WorkView(port, options, run);
  }

  /**
   * The intent is checked against the work before it is dispatched, so a call for another work
   * reads and stages nothing.
   */
  async execute(id: string, params: unknown, signal: AbortSignal): Promise<WritingAgentToolResult> {
    assertRunning(signal);
    const intent = parse(writingAgentToolIntentSchema, params);
    assertBelongsToRun(intent, this.options);
    return parse(writingAgentToolResultSchema, await this.dispatch(intent, { id, signal }));
  }

  fork(): AgentToolGatewayV1 {
    return new AgentToolGatewayV1(this.port, this.options, this.run);
  }

  /**
   * Hands each proposal out once; a second call for the same id gives null, as does a call that
   * proposed nothing.
   */
  consumeProposal(toolCallId: string): AgentProposal | null {
    const proposal = this.proposalByToolCall.get(toolCallId) ?? null;
    this.proposalByToolCall.delete(toolCallId);
    return proposal;
  }

  /**
   * View and made changes must move on together: the first decides which reads have been seen, the
   * second which creations belong to one reply.
   */
  startReply(): void {
    this.view.startReply();
    this.run.made.startReply();
  }

  async failedSaves(): Promise<readonly AgentProposal[]> {
    if (this.beingSaved.size === 0) return [];
    // When the port fails, nothing is taken off the list, so a later call can still report the
    // same proposals.
    const withdrawn = await this.port.withdrawnProposals(this.options).catch(() => []); // told later
    return withdrawn.filter(
      ({ id, status }) =>
        (status === "conflict" || status === "error") && this.beingSaved.delete(id),
    );
  }

  private async dispatch(
    intent: WritingAgentToolIntent,
    call: ToolCall,
  ): Promise<WritingAgentToolResult> {
    switch (intent.tool) {
      case "read":
        return this.read(intent, call);
      case "list":
        return this.list(intent, call);
      case "query_linked_material_entries":
        return this.queryMaterials(intent, call);
      case "load_skill":
        return this.loadSkill(intent, call);
      case "create":
        return this.create(intent, call);
      case "edit":
        return this.edit(intent, call);
      case "delete":
        return this.delete(intent, call);
      case "propose_continuity_commit":
        return this.commitContinuity(intent, call);
    }
  }

  private async read({ target, includeAllSections }: ToolIntentOf<"read">, { signal }: ToolCall) {
    const text = await this.view.read(target, includeAllSections, signal);
    return readResult(text, this.options.approvalMode);
  }

  private async list(intent: ToolIntentOf<"list">, { signal }: ToolCall) {
    // A novel with waiting changes is listed from the candidate, since the port's list would not
    // show them.
    const candidate = await this.view.longCandidate();
    if (candidate) {
      const diagnostics = ["目录含同轮候选内容，尚未落盘。"];
      return listResult({ ...renderLongList(candidate.structure, intent), diagnostics });
    }
    const { projectId, workspaceType } = this.options;
    return listResult(
      await whileRunning(signal, this.port.list(projectId, workspaceType, intent, signal)),
    );
  }

  /** With the revision that the model last saw, the reader can say that an entry has changed. */
  private async queryMaterials(
    intent: ToolIntentOf<"query_linked_material_entries">,
    { signal }: ToolCall,
  ) {
    const { projectId, workspaceType } = this.options;
    const { materialRevisions } = this.run;
    // Empty for a query that names no entry and for an entry whose revision isn't known; the query
    // then goes out without an expectation.
    const expectedRevision = intent.runtimeId && materialRevisions.get(intent.runtimeId);
    const query = expectedRevision ? { ...intent, expectedRevision } : intent;
    const answer = await whileRunning(
      signal,
      this.port.queryLinkedMaterials(projectId, workspaceType, query, signal),
    );
    // Noted only after the answer, so this query is still compared with the older revision. If the
    // run knew "first" and the answer says "second", the next query sends "second", from a fork
    // too.
    for (const { runtimeId, revision } of answer.entryRevisions ?? []) {
      materialRevisions.set(runtimeId, revision);
    }
    return resourceResult("query-material", answer);
  }

  private async loadSkill(intent: ToolIntentOf<"load_skill">, { signal }: ToolCall) {
    const { projectId, workspaceType } = this.options;
    const skill = this.port.loadSkill(projectId, workspaceType, intent, signal);
    return resourceResult("load-skill", await whileRunning(signal, skill));
  }

  private create(intent: ToolIntentOf<"create">, call: ToolCall) {
    if (intent.entity === "long_object") return this.createOnce(intent, call);
    if (intent.entity !== "draft_section") return this.stage(intent, call);
    const { workspaceType } = intent;
    // Throws for a script text with a table before anything is staged; lesser faults come back as
    // warnings for the author.
    const warnings = workspaceType === "script" ? checkScreenplay(intent.initialContent ?? "") : [];
    return this.stage(intent, call, [], warnings);
  }

  /** A novel may have objects of the same title, but a repeated call is no wish for a second one. */
  private async createOnce(intent: NovelCreation, call: ToolCall) {
    const { made } = this.run;
    const twin = made.createdBefore(intent);
    // Being noted isn't enough: after a rejection the twin is gone from the candidate, and the
    // same title may be created again.
    if (twin && (await this.hasObject(twin))) return noOpResult(alreadyCreated(twin.id));
    const result = await this.stage(intent, call);
    const [creation] = this.proposalByToolCall.get(call.id)?.operations ?? [];
    // Noted after staging has succeeded, so a creation that failed can be tried again. The target
    // comes from the proposal, which holds the id to look for later.
    if (creation?.kind === "create") made.noteCreation(intent, creation.target);
    return result;
  }

  /** The author may have refused a new object, or the run deleted it. */
  private async hasObject({ kind, id }: WritingAgentTarget): Promise<boolean> {
    const candidate = await this.port.candidate(this.options);
    return (
      isLongCandidate(candidate) && longObjectNames(candidate.structure)(kind, id) !== undefined
    );
  }

  private async edit(intent: ToolIntentOf<"edit">, call: ToolCall) {
    const { target, change, longMeta, allowOverwrite = false } = intent;
    // A change of fields alone needs no look at the text, so it isn't held back by a missing read.
    if (change.mode === "metadata") return this.editMetadata(intent, call);
    const current = await this.view.inspect(target, call.signal);
    // With other fields, the same text is another change.
    const earlierTexts = longMeta ? [] : this.run.made.earlierTexts(target);
    const edit = { change, allowOverwrite, earlierTexts };
    // Decides on the read, the overwrite flag, unique passages and repeats. A refusal comes back
    // as a normal result, so the model can read the reason and go on.
    const edited = editText(current, await this.view.readStatus(current), edit);
    if ("refusal" in edited) return noOpResult(edited.refusal);
    const prepared = [preparedWrite(current, edited.content)];
    // Must come before the check for the same text: a record may be sent with its old text and new
    // fields, and that is still a change.
    if (longMeta) return this.editMetadata(intent, call, prepared);
    if (edited.content === current.content) return noOpResult(sameText(current.title));
    const warnings = isScriptBody(target) ? checkScreenplay(edited.content) : [];
    return this.stage(intent, call, prepared, warnings);
  }

  private async editMetadata(
    intent: ToolIntentOf<"edit">,
    call: ToolCall,
    prepared: readonly AgentProposalDocumentWrite[] = [],
  ) {
    const { made } = this.run;
    // Asked before staging, while the edit is noted after it. An edit that fails or changes
    // nothing therefore doesn't count towards a repeat.
    if (made.repeatsMetadataEdit(intent)) return noOpResult(alreadyMade(intent.target.id));
    try {
      const result = await this.stage(intent, call, prepared);
      made.noteMetadataEdit(intent);
      return result;
    } catch (failure) {
      // Staging reports unchanged fields by throwing. Only these errors become a result; any other
      // goes on to the caller.
      if (isUnchangedMetadata(failure)) return noOpResult(failure.message);
      throw failure;
    }
  }

  /** The character overview and a plot stage are emptied, never removed. */
  private async delete(intent: ToolIntentOf<"delete">, call: ToolCall) {
    const { target } = intent;
    if (target.kind !== "character_overview" && target.kind !== "plot_stage") {
      return this.stage(intent, call);
    }
    // Emptying is staged as a write of an empty text against the present revision, so a second
    // deletion finds nothing to do.
    const current = await this.view.inspect(target, call.signal);
    if (current.content === "") return noOpResult(`无需删除：《${current.title}》的内容已经为空。`);
    return this.stage(intent, call, [preparedWrite(current, "")]);
  }

  /** For a commit without its outputs, the stager reads the chapters itself. */
  private async commitContinuity(
    intent: ToolIntentOf<"propose_continuity_commit">,
    call: ToolCall,
  ) {
    // With outputs, the text of each chapter must be known to this agent, since the outputs are
    // its own account of them. Without outputs the loop runs over nothing.
    for (const id of "checkpointOutputs" in intent ? intent.chapterIds : []) {
      this.view.assertKnown({ workspaceType: "long", kind: "chapter", id, document: "body" });
    }
    return this.stage(intent, call);
  }

  /**
   * The one way to a proposal. The gateway's records are brought up to date only after the port
   * has accepted it, so a failure or a stop during staging leaves no trace in them.
   */
  private async stage(
    intent: ProposalIntent,
    { id: toolCallId, signal }: ToolCall,
    prepared: readonly AgentProposalDocumentWrite[] = [],
    validationWarnings: readonly string[] = [],
  ): Promise<WritingAgentToolResult> {
    const { runId, projectId, workspaceType, approvalMode } = this.options;
    const request = {
      runId,
      assistantMessageId: `${runId}:assistant`,
      toolCallId,
      projectId,
      workspaceType,
      approvalMode,
      intent,
      evidence: this.view.evidence(),
      preparedDocumentWrites: prepared,
      validationWarnings,
    };
    const proposal = await whileRunning(signal, this.port.stageProposal(request, signal));
    // Comes before any bookkeeping, so a proposal without its batch is neither remembered nor
    // handed out.
    assertReplayable(proposal);
    this.run.hasProposed = true;

    // A record's text lives in the index, so its proposal has no write. The index may reformat it.
    const { longOperationBatch: batch } = proposal;
    // Undefined when the proposal has no novel batch; the prepared text then stands as it was
    // sent.
    const records = batch && longProposalIndexViews(batch).result;
    const recordWrites = prepared
      .filter(({ target }) => isLongRecordTarget(target))
      .map((write) =>
        records ? { ...write, finalContent: longRecordContent(records, write.target) } : write,
      );
    const writes = [...proposal.documentWrites, ...recordWrites];
    // Creations are left out, so the model has to read a new object's text before it can change
    // it.
    if (intent.tool !== "create") {
      // A replacement or a change of fields proves knowledge of a part only, so the view is told
      // whether the agent has set the whole text. Of the edits, only a rewrite does.
      const isWholeText = intent.tool !== "edit" || intent.change.mode === "rewrite";
      for (const write of writes) this.view.markWritten(write, isWholeText);
    }
    // Takes the prepared writes with the model's own wording, not the text as the index reformats
    // it.
    for (const write of prepared) this.run.made.noteWrite(write);
    this.proposalByToolCall.set(toolCallId, proposal);
    // A proposal may ask for the author's approval even in automatic mode, as when a text is
    // emptied; that one isn't being saved, and `failedSaves` doesn't report it.
    const savesItself =
      isAutoApproval(approvalMode) && !proposal.impactPreview.requiresManualApproval;
    if (savesItself) this.beingSaved.add(proposal.id);

    const counted = stagedProposalContentTargets(intent.tool, proposal, recordWrites, records);
    return proposalResult(proposal, approvalMode, counted);
  }
}

function sameText(title: string): string {
  return `无需修改：提交的内容与「${title}」的现有文本相同，不要重复提交；没有其他修改时请直接结束。`;
}

function assertBelongsToRun(intent: WritingAgentToolIntent, run: ToolGatewayOptions): void {
  if (toolIntentBelongsToWorkspace(intent, run.workspaceType)) return;
  const isCreate = intent.tool === "create";
  const message = isCreate ? "创建类型不属于当前作品。" : "工具目标不属于当前作品。";
  throw new QuillmereError("configuration", message);
}

function alreadyCreated(id: string): string {
  return `无需修改：本轮已经新建过这个对象（id=${id}），不要重复新建；没有其他修改时请直接结束。用户确实还要一个时，换一个标题再新建，没有标题的换一段内容。`;
}

/**
 * The revision and the text before the change come from the same look at the document, so the base
 * that staging compares with is the text that was really edited.
 */
function preparedWrite(current: AgentReadResult, finalContent: string): AgentProposalDocumentWrite {
  const { target, title, revision, content } = current;
  const targetLane = agentTargetLane(target);
  return {
    target,
    targetLane,
    title,
    baseRevision: revision,
    beforeContent: content,
    finalContent,
  };
}

/**
 * These three mean that the fields sent are the present ones already, which is no failure of the
 * call.
 */
function isUnchangedMetadata(failure: unknown): failure is Error {
  return (
    failure instanceof UnchangedCharacterMetadata ||
    failure instanceof UnchangedChapterMetadata ||
    failure instanceof UnchangedVolumeChapterOrder
  );
}

/**
 * The kind of batch depends on the work: novels need the long one, short stories and scripts the
 * book one. A batch of the other kind doesn't count.
 */
function assertReplayable(proposal: AgentProposal): void {
  const isLong = proposal.workspaceType === "long";
  if (isLong ? proposal.longOperationBatch : proposal.bookOperationBatch) return;
  throw new QuillmereError(
    "protocol",
    isLong ? "长篇提案缺少可重放的结构操作批次。" : "短篇或剧本提案缺少可重放的结构操作批次。",
  );
}
