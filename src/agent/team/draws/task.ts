import type { SubagentCallContext } from "@/agent/team/call-context";
import { batchTaskOf } from "@/agent/team/child-run";
import { runMemberChild } from "@/agent/team/member-child";
import { safeWritingAgentToolError } from "@/agent/toolkit/tool-errors";
import { joinPresent } from "@/agent/writing/prompts/lines";
import type { AgentProcessEvent } from "@/domain/conversation/replies/process-record";
import {
  SUBAGENT_DRAW_NOTE_MAX_LENGTH,
  SUBAGENT_DRAW_REASON_MAX_LENGTH,
} from "@/domain/conversation/replies/subagent-events";
import { QuillmereError } from "@/domain/core/app-error";
import { textStart } from "@/domain/core/text/cut-text";
import type { SubagentDrawSettings } from "@/domain/teams/draw-settings";
import {
  failedOutcome,
  type MemberTask,
  type PlannedDraw,
  type SubagentHandoff,
  type SubagentOutcome,
} from "@/domain/teams/subagent-call";
import { type DrawCandidate, hasVariants } from "./candidate";
import { DRAW_EVALUATOR_NAME, runDrawEvaluator } from "./evaluator";
import { askUserToChoose, type UserChoice } from "./question";

type DrawEvent = Extract<AgentProcessEvent, { readonly type: "subagent-draw" }>;
type Progress = Pick<DrawEvent, "phase" | "selectedBy" | "selectedIndex" | "selectedChildId">;

interface Remarks {
  readonly reason?: string | undefined;
  /** The author's. */
  readonly note?: string | undefined;
}

const SELECTION_LABELS = { user: "用户选择", evaluator: "评估助手选择" };

/** Runs a task several times, and hands over the one result that is chosen. */
export function runDrawTask(
  context: SubagentCallContext,
  task: MemberTask,
  handoffs: readonly SubagentHandoff[],
  settings: SubagentDrawSettings,
  draw: PlannedDraw,
): Promise<SubagentOutcome> {
  return new DrawTask(context, task, draw).run(handoffs, settings);
}

/** Every way out reports exactly one of the phases "selected", "rejected" and "failed". */
class DrawTask {
  private candidates: readonly DrawCandidate[] = [];

  constructor(
    private readonly context: SubagentCallContext,
    private readonly task: MemberTask,
    private readonly draw: PlannedDraw,
  ) {}

  async run(handoffs: readonly SubagentHandoff[], settings: SubagentDrawSettings) {
    const { count } = this.draw;
    const runs = await Promise.all(
      Array.from({ length: count }, (_, index) => this.runCandidate(index, handoffs)),
    );
    if (this.context.signal.aborted) return this.aborted();
    this.candidates = runs.filter(({ status }) => status === "completed");
    const [first, second] = this.candidates;
    if (!first) return this.failed(`抽卡 ${count} 份全部失败：`, runs[0]?.summary ?? "");
    if (!second) return this.selected(first, "only-success");
    return settings.selection === "auto" ? this.askEvaluator(settings) : this.askUser();
  }

  private async runCandidate(index: number, handoffs: readonly SubagentHandoff[]) {
    const { context, task } = this;
    const { count, variants } = this.draw;
    const childId = context.nextChildId();
    const variant = variants?.[index];
    const place = { index, ...(variant && { variant }) };
    const draw = { role: "candidate", count, ...place } as const;
    const outcome = await context.limiter
      .run(() => runMemberChild(context, task, handoffs, { childId, draw }))
      .catch((failure) => failedOutcome(safeWritingAgentToolError(failure)));
    return { ...outcome, ...place, number: index + 1, childId };
  }

  private async askEvaluator(settings: SubagentDrawSettings): Promise<SubagentOutcome> {
    const { context, task, draw, candidates } = this;
    this.report({ phase: "evaluating" });
    const evaluation = await context.limiter.run(() =>
      runDrawEvaluator(context, task, settings, draw.count, candidates),
    );
    if (context.signal.aborted) return this.aborted();
    const { status, reason } = evaluation;
    if (status === "selected") return this.selected(evaluation.candidate, "evaluator", { reason });
    const fallback = `${DRAW_EVALUATOR_NAME}没有完成选择，已改为手动选择：${reason}`;
    return this.askUser(textStart(fallback, SUBAGENT_DRAW_REASON_MAX_LENGTH));
  }

  private askUser(fallbackReason?: string): Promise<SubagentOutcome> {
    const { context, task, draw, candidates } = this;
    this.report({ phase: "selecting" }, { reason: fallbackReason });
    return askUserToChoose(context, task, { count: draw.count, candidates, fallbackReason }).then(
      (choice) => this.settleChoice(choice),
      (failure) =>
        this.notChosen(
          failure instanceof QuillmereError ? failure.message : "抽卡选择失败，请重试。",
        ),
    );
  }

  private settleChoice(choice: UserChoice): SubagentOutcome {
    if (choice.kind === "unanswered") return this.notChosen("用户取消了抽卡选择。");
    const { note } = choice;
    if (choice.kind === "rejected") return this.rejected(note);
    return this.selected(choice.candidate, "user", { note });
  }

  private selected(
    { index, number, childId, variant, summary }: DrawCandidate,
    selectedBy: NonNullable<DrawEvent["selectedBy"]>,
    remarks: Remarks = {},
  ): SubagentOutcome {
    const selection = { selectedBy, selectedIndex: index, selectedChildId: childId };
    this.report({ phase: "selected", ...selection }, remarks);
    const which = variant ? `第 ${number} 份（侧重：${variant}）` : `第 ${number} 份`;
    const how =
      selectedBy === "only-success"
        ? `，只有${which}成功，已直接采用。`
        : `（成功 ${this.candidates.length} 份），${SELECTION_LABELS[selectedBy]}${which}。`;
    const heading = withRemarks(`【抽卡结果】共 ${this.draw.count} 份${how}`, remarks);
    return { status: "completed", summary: `${heading}\n\n${summary}` };
  }

  private rejected(note: string | undefined): SubagentOutcome {
    const { candidates } = this;
    this.report({ phase: "rejected" }, { note });
    const variants = candidates.map(({ number, variant = "无" }) => `${number} ${variant}`);
    const list = hasVariants(candidates) ? `（侧重依次为：${variants.join("；")}）` : "";
    const text = `用户没有采用这次抽卡的 ${candidates.length} 份候选${list}，本任务未完成。`;
    return { status: "error", summary: withRemarks(text, { note }) };
  }

  private notChosen(reason: string): SubagentOutcome {
    return this.context.signal.aborted ? this.aborted() : this.failed("抽卡选择失败：", reason);
  }

  private aborted(): SubagentOutcome {
    return { ...this.failed("抽卡已中止：", "主智能体运行已中止。"), status: "aborted" };
  }

  private failed(lead: string, reason: string): SubagentOutcome {
    this.report({ phase: "failed" }, { reason });
    return { status: "error", summary: `${lead}${reason}` };
  }

  private report(progress: Progress, { reason, note }: Remarks = {}): void {
    const { options, parentToolCallId, now } = this.context;
    const { id: memberId, name } = this.task.entry.definition;
    const batchTask = batchTaskOf(this.context, this.task);
    const event: DrawEvent = {
      type: "subagent-draw",
      sequence: 0,
      occurredAt: now(),
      parentToolCallId,
      memberId,
      name,
      ...(batchTask && { batchTask }),
      count: this.draw.count,
      ...progress,
      ...(reason && { reason: textStart(reason, SUBAGENT_DRAW_REASON_MAX_LENGTH) }),
      ...(note && { note: textStart(note, SUBAGENT_DRAW_NOTE_MAX_LENGTH) }),
    };
    options.process(event, parentToolCallId, name);
  }
}

function withRemarks(text: string, { reason, note }: Remarks): string {
  return joinPresent([text, reason && `理由：${reason}`, note && `用户附言：${note}`]);
}
