import { longRecordMetadata, missingLongDocument } from "@/domain/agent/reads/long";
import { agentTargetLane, type WritingAgentTarget } from "@/domain/agent/targets";
import type { AgentReadResult, AgentWorkspacePort } from "@/domain/agent/workspace-port";
import { QuillmereError } from "@/domain/core/app-error";
import { findLongObject } from "@/domain/novels/index-records/objects";
import { longCharacterMetadataLines } from "@/domain/novels/index-records/public-meta";
import { isLongRecordTarget, longRecordContent } from "@/domain/novels/index-records/records";
import { locateLongTarget } from "@/domain/proposals/planning/long/locations";
import { whileRunning } from "./assert-running";
import type { AgentWork, StagedChanges } from "./staged-changes";
import { readWholeDraft, renderDraftDirectory, type StagedDraft } from "./staged-draft";
import { unsavedText, type ViewedText } from "./unsaved-text";

/** Whether an agent knows a target's text well enough to change it. */
export type ReadStatus = "read" | "unread" | "changed";

/**
 * The work as one agent sees it: the stored texts with the run's staged changes over them.
 * It remembers which texts that agent has seen.
 */
export class WorkView {
  /** Complete reads of stored text, by lane. They include the gateway's own, unseen by the model. */
  private readonly evidenceByLane = new Map<string, AgentReadResult>();
  /** The text that the model last read or wrote, by lane. */
  private readonly seenByLane = new Map<string, string>();

  constructor(
    private readonly port: Pick<AgentWorkspacePort, "read">,
    private readonly work: AgentWork,
    private readonly changes: StagedChanges,
  ) {}

  evidence(): readonly AgentReadResult[] {
    return [...this.evidenceByLane.values()];
  }

  /** A read for the model. */
  async read(
    target: WritingAgentTarget,
    includeAllSections: boolean,
    signal: AbortSignal,
  ): Promise<ViewedText> {
    const text =
      target.kind === "draft"
        ? await this.readDraft(target, includeAllSections, signal)
        : ((await this.stagedText(target)) ?? (await this.readStored(target, false, signal)));
    for (const seen of completeTexts(text)) this.markSeen(seen.target, seen.content);
    const candidate = target.kind === "character" && (await this.changes.longCandidate());
    return candidate
      ? { ...text, metadataLines: longCharacterMetadataLines(candidate, target.id) }
      : text;
  }

  /** The gateway's own look at a text that is to be changed; the model hasn't read it by this. */
  async inspect(target: WritingAgentTarget, signal: AbortSignal): Promise<AgentReadResult> {
    const lane = agentTargetLane(target);
    // Evidence of a lane that the run has written may be older than that write.
    const evidence = this.changes.hasWritten(lane) ? undefined : this.evidenceByLane.get(lane);
    const text =
      (await this.stagedText(target)) ?? evidence ?? (await this.readStored(target, false, signal));
    if (!text.complete) throw incompleteRead();
    return text;
  }

  async assertKnown(target: WritingAgentTarget): Promise<void> {
    const isKnown = this.evidenceByLane.has(agentTargetLane(target));
    if (!isKnown && !(await this.stagedText(target))) throw incompleteRead();
  }

  markSeen(target: WritingAgentTarget, content: string): void {
    this.seenByLane.set(agentTargetLane(target), content);
  }

  readStatus({ target, content }: AgentReadResult): ReadStatus {
    const seen = this.seenByLane.get(agentTargetLane(target));
    if (seen === undefined) return "unread";
    return seen === content ? "read" : "changed";
  }

  private async readDraft(
    target: Extract<WritingAgentTarget, { readonly kind: "draft" }>,
    includeAllSections: boolean,
    signal: AbortSignal,
  ): Promise<AgentReadResult> {
    const manifest = await this.changes.bookCandidate();
    if (!manifest) return this.readStored(target, includeAllSections, signal);
    const draft: StagedDraft = {
      manifest,
      changes: this.changes,
      readStored: (document) => this.readStored({ ...target, document }, true, signal),
    };
    if (includeAllSections) return readWholeDraft(draft, target.document ?? "body");
    const directory = await this.readStored(target, false, signal);
    return { ...directory, content: await renderDraftDirectory(draft) };
  }

  private async stagedText(target: WritingAgentTarget): Promise<ViewedText | undefined> {
    const state = await this.changes.stateOf(target);
    if (state.kind === "deleted") {
      const message = `本轮已提交删除 ${target.id} 的提案，不能再读取或修改它；请改用其他目标。`;
      throw new QuillmereError("configuration", message);
    }
    const candidate = isLongRecordTarget(target) && (await this.changes.longCandidate());
    if (candidate) {
      const content = longRecordContent(candidate, target);
      return {
        ...unsavedText(target, target.id, content, ["候选内容来自同轮未落盘提案。"]),
        metadataLines: longRecordMetadata(candidate, target),
      };
    }
    if (state.kind === "stored") {
      await this.assertCandidateHasFile(target);
      return undefined;
    }
    const diagnostic = `读取的是同轮未落盘提案 ${state.proposalId} 的候选内容。`;
    return unsavedText(target, state.write.title, state.write.finalContent, [diagnostic]);
  }

  /** The stored work would answer that a chapter or character of this run doesn't exist. */
  private async assertCandidateHasFile(target: WritingAgentTarget): Promise<void> {
    if (target.workspaceType !== "long") return;
    if (target.kind !== "chapter" && target.kind !== "character") return;
    const candidate = await this.changes.longCandidate();
    if (!candidate || !findLongObject(candidate, target.kind, target.id)) return;
    const { kind } = locateLongTarget(candidate, target);
    if (kind === "unsupported") throw missingLongDocument(target);
  }

  private async readStored(
    target: WritingAgentTarget,
    includeAllSections: boolean,
    signal: AbortSignal,
  ): Promise<AgentReadResult> {
    const { projectId, workspaceType } = this.work;
    const result = await whileRunning(
      signal,
      this.port.read(projectId, workspaceType, target, includeAllSections, signal),
    );
    for (const text of completeTexts(result)) {
      this.evidenceByLane.set(agentTargetLane(text.target), text);
    }
    return result;
  }
}

function completeTexts(result: AgentReadResult): readonly AgentReadResult[] {
  if (!result.complete) return [];
  return [result, ...(result.documents ?? []).filter(({ complete }) => complete)];
}

function incompleteRead(): QuillmereError {
  return new QuillmereError("configuration", "修改非空目标前必须完成本轮完整读取。");
}
