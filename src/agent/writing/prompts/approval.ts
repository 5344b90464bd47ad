/*
 * Words what the model is told about its writes. The mode picks an automatic-saving or a
 * user-approval paragraph, and the full contract sets that paragraph among rules on reading before
 * editing and on reading staged proposals again. Nothing is saved or checked here; the result is
 * prompt text.
 */
import type { AgentApprovalMode } from "@/domain/agent/run-request";
import { PROPOSAL_SETTLEMENTS_HEADING } from "@/domain/proposals/settlements";

/** The library agents call automatic approval "auto-approve". */
export type WriteApprovalMode = AgentApprovalMode | "auto-approve";

export const AUTO_APPROVE_PROPOSAL_SUBMITTED =
  "已提交自动保存，这一步已完成；继续后续步骤，不要等待保存确认，也不要重复提交。";

/** Under automatic approval too, the author decides on deletions and the like. */
export const PROPOSAL_WAITS_FOR_AUTHOR =
  "这一项要等用户确认后才会保存，确认之前不要说成已经生效；请继续后续步骤，也不要重复提交。";

export function isAutoApproval(mode: WriteApprovalMode): boolean {
  return mode === "auto" || mode === "auto-approve";
}

/** One paragraph on what a successful write means, so that the model neither waits nor overclaims. */
export function writeApprovalBoundary(mode: WriteApprovalMode): string {
  return isAutoApproval(mode) ? AUTO_SAVE_BOUNDARY : USER_APPROVAL_BOUNDARY;
}

/**
 * The heading is interpolated here and in USER_APPROVAL_BOUNDARY, so the name under which the
 * model looks for outcomes can't drift from the exported constant.
 */
const AUTO_SAVE_BOUNDARY =
  "【写入审批方式：自动保存】写入工具形成的提案由 App 自动保存，用户不需要逐条批准。" +
  "写入工具成功返回，即表示提案已提交、这一步已完成：请立即继续后续步骤，不要等待保存确认，不要重复提交，也不要把已提交的修改说成尚未完成或请用户批准。" +
  "删除，以及带有级联影响或风险发生变化的修改，仍会转交用户确认；确认之前不要说成已经生效。" +
  `保存失败、发生冲突或被拒绝的修改，会在下一条用户消息之前的${PROPOSAL_SETTLEMENTS_HEADING}中告知；实际提交过、没有这类报告、也没有列为未决提案的修改，即表示已经保存；只在回复里说过的不算提交。`;

const USER_APPROVAL_BOUNDARY =
  "【写入审批方式：用户审批】写入工具形成的提案，只有用户在审批卡上接受后才会保存。" +
  "写入工具成功返回，即表示提案已提交、这一步已交付：请继续后续步骤，不要等待审批，也不要再次提交同一修改；回复中应说明修改已提交、等待用户审阅，绝不能声称已经写入作品。" +
  `用户的决定会在下一条用户消息之前的${PROPOSAL_SETTLEMENTS_HEADING}中告知。`;

export function renderApprovalContract(mode: WriteApprovalMode): string {
  // AUTO_SAVE_RULE is added for "auto" only. The mode "auto-approve" shares the automatic boundary
  // paragraph but not this line, so isAutoApproval can't replace the comparison without changing
  // that prompt.
  return [
    "【写入与审批契约 · v1】",
    writeApprovalBoundary(mode),
    ...(mode === "auto" ? [AUTO_SAVE_RULE] : []),
    "create、edit、delete 可以直接跨阶段操作，不必请用户先切换页面；由此形成的提案仍遵循当前的写入审批方式。",
    "修改非空文本之前，必须已在本轮完整读取，且其 base revision 没有变化；精确替换的 original_text 必须照抄原文，并在全文中恰好匹配一处。",
    "本轮已提交的提案可以通过同轮 overlay 再次读取：对同一目标调用 read，返回的就是已提交的内容，后续修改以它为基础。",
  ].join("\n");
}

const AUTO_SAVE_RULE =
  "自动保存同样经过提案队列、revision/CAS 校验和可恢复事务；风险或影响范围一旦变化，该修改会退回人工确认。";
