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
const NEXT = { content: "好", maxLength: 40_000 };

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
    renderProposalSettlements(collectProposalSettlements(messages, noProposals, NEXT));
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

test("what may go with a prompt is shared, so that a long text leaves room for a short one", () => {
  const noProposals = agentProposalSettlementCandidates({});
  const stopped = ["主角不能死", "甲".repeat(900), "乙".repeat(900)].flatMap((content, n) =>
    chatTurn(n, { content: "", status: "cancelled" }, { content }),
  );
  const next = { ...NEXT, maxLength: 1000 };
  const { unfinishedPrompts } = collectProposalSettlements(stopped, noProposals, next) ?? {};
  expect(unfinishedPrompts?.map(({ length }) => length)).toEqual([5, 497, 497]);
});

const REFUSED = { code: "configuration", message: "模型服务拒绝了请求", status: 400 } as const;
const MODERATED = { ...REFUSED, code: "protocol" } as const;
const OFFLINE = { code: "network", message: "无法连接模型服务" } as const;
const READING = {
  type: "tool-start",
  toolCallId: "call_1",
  toolName: "read",
  inputSummary: "",
  sequence: 1,
  occurredAt: LATER,
} as const;

test.each<[string, Partial<ChatMessage>, number, readonly string[] | undefined]>([
  ["is left out when the provider has refused it", { error: MODERATED }, 1, undefined],
  [
    "stays when a text that the agent read was refused",
    { error: MODERATED, agentEvents: [READING] },
    1,
    ["甲"],
  ],
  [
    "stays when another model's provider refused it",
    { error: MODERATED, modelConfigId: "b" },
    1,
    ["甲"],
  ],
  ["stays after two refusals for an unknown reason", { error: REFUSED }, 2, ["甲"]],
  ["is left out after three", { error: REFUSED }, 3, undefined],
  ["stays however often the line drops", { error: OFFLINE }, 5, ["甲"]],
])("an interrupted prompt %s", (_, failure, times, prompts) => {
  const failed = { content: "", status: "error", modelConfigId: "a", ...failure } as const;
  const messages = Array.from({ length: times }, (_, n) =>
    chatTurn(n, failed, { content: n === 0 ? "甲" : "继续" }),
  ).flat();
  const next = { ...NEXT, content: "继续", modelConfigId: "a" };
  const report = collectProposalSettlements(messages, agentProposalSettlementCandidates({}), next);
  expect(report?.unfinishedPrompts).toEqual(prompts);
});

const TIME = { sequence: 1, occurredAt: LATER } as const;
const EDITED = {
  type: "tool-end",
  toolCallId: "call_1",
  toolName: "edit",
  status: "succeeded",
  resultSummary: "",
} as const;
const CHILD = { childId: "c", memberId: "m", name: "对白手", parentToolCallId: "call_0" } as const;
const HANDOFF = {
  type: "subagent",
  ...CHILD,
  activity: { type: "completed", status: "completed", summary: "交回的稿子" },
  ...TIME,
} as const;
const OWN_EDIT = { type: "subagent", ...CHILD, activity: EDITED, ...TIME } as const;
const REJECTED = { status: "rejected", decidedAt: LATER } as const;
const SAVED = { status: "applied", appliedAt: LATER } as const;

test.each([
  ["was rejected", REJECTED, [HANDOFF, { ...EDITED, ...TIME }], ["【对白手】\n交回的稿子"]],
  ["was saved", SAVED, [HANDOFF, { ...EDITED, ...TIME }], undefined],
  ["was saved before", SAVED, [{ ...EDITED, ...TIME }, HANDOFF], ["【对白手】\n交回的稿子"]],
  [
    "was saved before, and whose next came to nothing",
    SAVED,
    [{ ...EDITED, ...TIME }, HANDOFF, { ...EDITED, ...TIME, toolCallId: "call_2" }],
    ["【对白手】\n交回的稿子"],
  ],
  ["was its member's own", { ...SAVED, toolCallIds: ["c:call_1"] }, [OWN_EDIT, HANDOFF], undefined],
] as const)(
  "after a finished run whose change %s, the team's draft is told as needed",
  (_, decision, agentEvents, results) => {
    const proposal = sectionEditProposal({ id: "proposal_1", ...decision });
    const messages = chatTurn(1, { agentEvents: [...agentEvents], proposalIds: ["proposal_1"] });
    const candidates = agentProposalSettlementCandidates({ proposal_1: proposal });
    expect(collectProposalSettlements(messages, candidates, NEXT)?.results).toEqual(results);
  },
);

test("a prompt that is sent again is not told twice, but where its reply broke off", () => {
  const stopped = chatTurn(1, { content: "一、雨夜", status: "cancelled" }, { content: "列大纲" });
  const next = { ...NEXT, content: "列大纲" };
  const report = collectProposalSettlements(stopped, agentProposalSettlementCandidates({}), next);
  expect(renderProposalSettlements(report)).toMatch(
    /^【中断的请求】\n用户上一次发送当前请求时，.*\n.*结尾是：\n一、雨夜$/,
  );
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
  const report = collectProposalSettlements(
    messages,
    agentProposalSettlementCandidates(byId),
    NEXT,
  );
  return renderProposalSettlements(report).split("\n").slice(2, -1);
}
