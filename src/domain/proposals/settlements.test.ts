import { expect, test } from "vitest";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { createEmptyConversation } from "@/domain/conversation/conversation";
import { beginConversationSession } from "@/domain/conversation/sessions";
import { chatTurn } from "../../../tests/support/agent/chat-turns";
import {
  proposingReply,
  STAGED_AT,
  sectionEditProposal,
} from "../../../tests/support/works/proposals";
import { referenceProposalsInConversation } from "./message-references";
import type { AgentProposal } from "./proposal";
import {
  agentProposalSettlementCandidates,
  collectProposalSettlements,
  renderProposalSettlements,
} from "./settlements";
import { supersededBy } from "./superseded";

const LATER = "2026-01-02T00:00:00.001Z";

test("the next turn learns what was settled after the last prompt", () => {
  const lines = reportLines([
    { decidedAt: LATER, ...supersededBy("proposal_1") },
    { status: "rejected", decidedAt: LATER, summary: "第一处" },
    { status: "rejected", decidedAt: LATER, createdAt: LATER, summary: "第二处" },
    { status: "applied", appliedAt: LATER, createdAt: LATER, summary: "改写，等待用户审阅。" },
    { status: "applied", appliedAt: STAGED_AT },
    { status: "applied", appliedAt: STAGED_AT, discardedAt: LATER, summary: "第 1 节" },
    { status: "rejected", decidedAt: LATER, targetLane: "other", statusMessage: "不要" },
    { status: "error", decidedAt: LATER, statusMessage: `${"满".repeat(299)}🌧` },
    { status: "accepting", decidedAt: LATER },
  ]);
  expect(lines).toEqual([
    "- 《第 1 节》（第一处）：用户已拒绝，未写入",
    "- 《第 1 节》（第二处）：用户已拒绝，未写入",
    "- 《第 1 节》（改写）：已保存",
    "- 《第 1 节》：已撤销，已恢复修改前内容",
    "- 《第 1 节》（让雨停下）：用户已拒绝，未写入",
    `- 《第 1 节》（让雨停下）：保存失败，未写入。${"满".repeat(299)}`,
  ]);
});

test("a long report ends with the number left out", () => {
  const lines = reportLines(Array(45).fill({ status: "applied", appliedAt: LATER }));
  expect([lines.length, lines.at(-1)]).toEqual([41, "- 另有 5 项结果未列出"]);
});

test("the next turn learns of a stopped prompt, and of a reply whose every change was refused", () => {
  const noProposals = agentProposalSettlementCandidates({});
  const tell = (messages: readonly ChatMessage[]) =>
    renderProposalSettlements(collectProposalSettlements(messages, noProposals));
  const [prompt, reply] = chatTurn(2, { status: "cancelled" });
  const stopped = [...chatTurn(1), { ...prompt, content: "第一节和第四节都加长" }, reply];
  expect(tell(stopped)).toMatch(
    /^【中断的请求】\n.*\n- 第一节和第四节都加长\n.*没有写完.*结尾是：\n答2$/,
  );
  expect(tell([...stopped, ...chatTurn(3)])).toBe("");
  const retries = [3, 4, 5, 6].flatMap((n) =>
    chatTurn(n, { content: "", status: "error" }, { content: "继续" }),
  );
  expect(tell([...stopped, ...retries])).toMatch(
    /- 第一节和第四节都加长\n- 继续\n.*结尾是：\n答2$/,
  );

  const refusal = {
    type: "tool-end",
    toolCallId: "call_1",
    toolName: "edit",
    status: "succeeded",
    resultSummary: "未修改：没有找到原文片段：雨",
    sequence: 1,
    occurredAt: LATER,
  } as const;
  expect(tell(chatTurn(1, { agentEvents: [refusal] }))).toContain(
    "- 《上一轮的修改》：全部没有成功，作品没有改动。未修改：没有找到原文片段：雨",
  );
  expect(tell(chatTurn(1, { agentEvents: [refusal], proposalIds: ["proposal_1"] }))).toBe("");
  const inChild = { childId: "c", memberId: "m", name: "对白手", parentToolCallId: "call_0" };
  const { sequence, occurredAt, ...activity } = refusal;
  const ofChild = { type: "subagent", sequence, occurredAt, ...inChild, activity } as const;
  expect(tell(chatTurn(1, { agentEvents: [ofChild] }))).toContain("作品没有改动。未修改");
});

test("proposal ids are added to their reply, also in an earlier session, and to no other", () => {
  const messages = [proposingReply(["proposal_1"])];
  const first = { ...createEmptyConversation(STAGED_AT, "", "first"), messages };
  const second = beginConversationSession(first, "second", STAGED_AT);
  const reference = (conversation = second) =>
    referenceProposalsInConversation(
      conversation,
      sectionEditProposal(),
      ["proposal_2", "proposal_1"],
      LATER,
    );
  expect(reference().history).toMatchObject([
    { updatedAt: LATER, messages: [{ proposalIds: ["proposal_1", "proposal_2"] }] },
  ]);
  expect(() => reference({ ...second, messages })).toThrow("助手消息不存在");
});

function reportLines(variants: readonly Partial<AgentProposal>[]): string[] {
  const proposals = variants.map((variant, at) =>
    sectionEditProposal({ id: `proposal_${at}`, ...variant }),
  );
  const byId = Object.fromEntries(proposals.map((proposal) => [proposal.id, proposal]));
  const prompt = { ...proposingReply([]), id: "prompt", role: "user" } as const;
  const messages = [prompt, proposingReply(Object.keys(byId))];
  const report = collectProposalSettlements(messages, agentProposalSettlementCandidates(byId));
  return renderProposalSettlements(report).split("\n").slice(2, -1);
}
