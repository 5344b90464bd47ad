import { longRecordMetadata, missingLongDocument } from "@/domain/agent/reads/long";
import { agentTargetLane, type WritingAgentTarget } from "@/domain/agent/targets";
import type { AgentReadResult, AgentWorkspacePort, RunWork } from "@/domain/agent/workspace-port";
import { QuillmereError } from "@/domain/core/app-error";
import { findLongObject } from "@/domain/novels/index-records/objects";
import { longCharacterMetadataLines } from "@/domain/novels/index-records/public-meta";
import {
  isLongRecordTarget,
  type LongRecordTarget,
  longRecordContent,
} from "@/domain/novels/index-records/records";
import { editedLanes } from "@/domain/proposals/author-approval";
import {
  isLongCandidate,
  type LongCandidate,
  titleIn,
  type WorkCandidate,
  writesTo,
  writtenText,
} from "@/domain/proposals/candidate";
import { type AgentProposalDocumentWrite, operationTargets } from "@/domain/proposals/changes";
import { locateLongTarget } from "@/domain/proposals/planning/long/locations";
import { whileRunning } from "./assert-running";
import { readWholeDraft, renderDraftDirectory, type StagedDraft } from "./staged-draft";
import { unsavedText, type ViewedText } from "./unsaved-text";

/**
 * What an agent knows of a target's present text. "arriving": it has asked for it in the reply whose
 * calls are running. "changed": somebody has written in it since. "withdrawn": a change that the
 * agent takes for made was refused or not saved.
 */
export type ReadStatus = "read" | "unread" | "arriving" | "changed" | "withdrawn";

interface ArrivingText {
  readonly text: string;
  /** How many changes of it had been withdrawn when it was read. */
  readonly withdrawn: number;
}

const FROM_PROPOSALS = ["候选内容来自同轮未落盘提案。"];

/**
 * The work as one agent sees it: with what its run has proposed and the author has not refused.
 * It remembers which texts that agent has seen.
 */
export class WorkView {
  /** The last complete read of each text, by lane. They include the gateway's own, unseen by the model. */
  private readonly evidenceByLane = new Map<string, AgentReadResult>();
  /** The text that the model last read or wrote, by lane. */
  private readonly seenByLane = new Map<string, string>();
  /** What was read for the reply whose calls are running. The model gets it with their results. */
  private readonly arrivingByLane = new Map<string, ArrivingText>();
  /** How many changes of a text had been withdrawn when the model last saw it, by lane. */
  private readonly withdrawnByLane = new Map<string, number>();

  constructor(
    private readonly port: Pick<AgentWorkspacePort, "read" | "candidate" | "withdrawnProposals">,
    private readonly work: RunWork,
    /** Whether the run has proposed anything. Without it the work is as it is stored. */
    private readonly run: { readonly hasProposed: boolean },
  ) {}

  evidence(): readonly AgentReadResult[] {
    return [...this.evidenceByLane.values()];
  }

  /** Undefined when the run has proposed nothing that is not stored yet. */
  async candidate(): Promise<WorkCandidate | undefined> {
    if (!this.run.hasProposed) return undefined;
    const candidate = await this.port.candidate(this.work);
    return candidate.proposals.length > 0 ? candidate : undefined;
  }

  async longCandidate(): Promise<LongCandidate | undefined> {
    const candidate = await this.candidate();
    return candidate && isLongCandidate(candidate) ? candidate : undefined;
  }

  /** A read for the model. */
  async read(
    target: WritingAgentTarget,
    includeAllSections: boolean,
    signal: AbortSignal,
  ): Promise<ViewedText> {
    const candidate = await this.candidate();
    const text =
      target.kind === "draft"
        ? await this.readDraft(target, includeAllSections, candidate, signal)
        : await this.readText(target, candidate, signal);
    const withdrawn = await this.withdrawnLanes();
    for (const { target: seen, content } of completeTexts(text)) {
      const lane = agentTargetLane(seen);
      this.arrivingByLane.set(lane, { text: content, withdrawn: countOf(lane, withdrawn) });
    }
    if (!candidate || !isLongCandidate(candidate)) return text;
    return target.workspaceType === "long" && target.kind === "character"
      ? { ...text, metadataLines: longCharacterMetadataLines(candidate.structure, target) }
      : text;
  }

  /** The gateway's own look at a text that is to be changed; the model hasn't read it by this. */
  async inspect(target: WritingAgentTarget, signal: AbortSignal): Promise<AgentReadResult> {
    const text = await this.readText(target, await this.candidate(), signal);
    if (!text.complete) throw incompleteRead();
    return text;
  }

  assertKnown(target: WritingAgentTarget): void {
    if (!this.evidenceByLane.has(agentTargetLane(target))) throw incompleteRead();
  }

  /** The model has answered to the results of its last reply. */
  startReply(): void {
    for (const [lane, { text, withdrawn }] of this.arrivingByLane) {
      this.seenByLane.set(lane, text);
      this.withdrawnByLane.set(lane, withdrawn);
    }
    this.arrivingByLane.clear();
  }

  /** Who knew the text before a change knows the one after it, and so does who wrote all of it. */
  markWritten(
    { target, beforeContent, finalContent }: AgentProposalDocumentWrite,
    isWholeText: boolean,
  ): void {
    const lane = agentTargetLane(target);
    if (isWholeText || this.seenByLane.get(lane) === beforeContent) {
      this.seenByLane.set(lane, finalContent);
    }
    const arriving = this.arrivingByLane.get(lane);
    if (arriving && arriving.text === beforeContent) {
      this.arrivingByLane.set(lane, { ...arriving, text: finalContent });
    }
  }

  async readStatus({ target, content }: AgentReadResult): Promise<ReadStatus> {
    const lane = agentTargetLane(target);
    const seen = this.seenByLane.get(lane);
    if (seen === content) return "read";
    const arriving = this.arrivingByLane.get(lane);
    if (seen === undefined && arriving === undefined) return "unread";
    const withdrawn = countOf(lane, await this.withdrawnLanes());
    const known = seen === undefined ? arriving?.withdrawn : this.withdrawnByLane.get(lane);
    if (withdrawn !== (known ?? 0)) return "withdrawn";
    return arriving?.text === content ? "arriving" : "changed";
  }

  private async withdrawnLanes(): Promise<readonly string[]> {
    if (!this.run.hasProposed) return [];
    return (await this.port.withdrawnProposals(this.work)).flatMap(editedLanes);
  }

  private async readDraft(
    target: Extract<WritingAgentTarget, { readonly kind: "draft" }>,
    includeAllSections: boolean,
    candidate: WorkCandidate | undefined,
    signal: AbortSignal,
  ): Promise<AgentReadResult> {
    if (!candidate || isLongCandidate(candidate)) {
      return this.readStored(target, includeAllSections, signal);
    }
    const draft: StagedDraft = {
      candidate,
      readStored: (document) => this.readStored({ ...target, document }, true, signal),
    };
    if (includeAllSections) return readWholeDraft(draft, target.document ?? "body");
    const directory = await this.readStored(target, false, signal);
    return { ...directory, content: await renderDraftDirectory(draft) };
  }

  private async readText(
    target: WritingAgentTarget,
    candidate: WorkCandidate | undefined,
    signal: AbortSignal,
  ): Promise<ViewedText> {
    if (!candidate) return this.readStored(target, false, signal);
    const writes = writesTo(target, candidate.proposals);
    if (writes === "deleted") {
      const message = `本轮已提交删除 ${target.id} 的提案，不能再读取或修改它；请改用其他目标。`;
      throw new QuillmereError("configuration", message);
    }
    if (isLongCandidate(candidate)) {
      if (isLongRecordTarget(target)) return this.remembered(recordText(candidate, target));
      assertHasFile(candidate, target);
    }
    const stored =
      writes[0]?.beforeContent === null ? null : await this.readStored(target, false, signal);
    // The run may have renamed the object.
    const title = titleIn(candidate, target) ?? stored?.title ?? target.id;
    const content = writtenText(stored?.content ?? null, writes);
    // Also when the author has meanwhile changed the same lines, and no write fits any more.
    if (stored?.content === content) return this.remembered({ ...stored, title });
    return this.remembered(unsavedText(target, title, content, FROM_PROPOSALS));
  }

  private async readStored(
    target: WritingAgentTarget,
    includeAllSections: boolean,
    signal: AbortSignal,
  ): Promise<AgentReadResult> {
    const { projectId, workspaceType } = this.work;
    return this.remembered(
      await whileRunning(
        signal,
        this.port.read(projectId, workspaceType, target, includeAllSections, signal),
      ),
    );
  }

  private remembered<Text extends AgentReadResult>(text: Text): Text {
    for (const read of completeTexts(text)) {
      this.evidenceByLane.set(agentTargetLane(read.target), read);
    }
    return text;
  }
}

/** The text of an index record, which has no file. */
function recordText({ structure, proposals }: LongCandidate, target: LongRecordTarget): ViewedText {
  const location = locateLongTarget(structure, target);
  const title = "title" in location ? location.title : target.id;
  const content = longRecordContent(structure, target);
  const lane = agentTargetLane(target);
  const isProposed = proposals
    .flatMap(({ operations }) => operations.flatMap(operationTargets))
    .some((changed) => agentTargetLane(changed) === lane);
  const metadataLines = longRecordMetadata(structure, target);
  const text = unsavedText(target, title, content, FROM_PROPOSALS);
  if (isProposed) return { ...text, metadataLines };
  const { unsaved: _, ...stored } = text;
  return { ...stored, diagnostics: [], metadataLines };
}

/** The stored work would answer that a chapter or character of this run doesn't exist. */
function assertHasFile({ structure }: LongCandidate, target: WritingAgentTarget): void {
  if (target.workspaceType !== "long") return;
  if (target.kind !== "chapter" && target.kind !== "character") return;
  if (!findLongObject(structure, target.kind, target.id)) return;
  if (locateLongTarget(structure, target).kind === "unsupported") {
    throw missingLongDocument(structure, target);
  }
}

function countOf(lane: string, lanes: readonly string[]): number {
  return lanes.filter((one) => one === lane).length;
}

function completeTexts(result: AgentReadResult): readonly AgentReadResult[] {
  if (!result.complete) return [];
  return [result, ...(result.documents ?? []).filter(({ complete }) => complete)];
}

function incompleteRead(): QuillmereError {
  return new QuillmereError("configuration", "修改非空目标前必须完成本轮完整读取。");
}
