import { expect, test } from "vitest";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import {
  at,
  REPLY_START,
  reply,
  retry,
  second,
  textStep,
  thinking,
  toolEnd,
} from "../../../../tests/support/agent/process-events";
import type { ProcessEvent } from "./events";
import { processingLabel } from "./status-line";

const COMPACTING = {
  id: "c",
  status: "running",
  reason: "threshold",
  createdAt: second(0),
} as const;
const FAILED_EDIT: ProcessEvent[] = [{ ...toolEnd(1, "a", "edit"), status: "failed" }];
const END = { ...at(7), type: "run-end", status: "completed", message: "" } as const;

test.each<[string, Partial<ChatMessage>, ProcessEvent[], number]>([
  ["已处理 10s", {}, [], 9.9],
  ["模型排队中 · 已等待 12s", {}, [thinking(1, "")], 12],
  ["已处理 12s", {}, [thinking(1)], 12],
  ["已处理 12s", { processingSteps: [textStep(1, "response")] }, [], 12],
  ["网络波动，4s 后重试（第 1/3 次）", {}, [thinking(1), retry(2, 6.2)], 3],
  ["正在重试（第 1/3 次）", { processingSteps: [textStep(1, "response")] }, [retry(2, 6)], 6],
  ["已处理 8s", {}, [retry(2, 6), thinking(7)], 8],
  ["已处理 8s", { processingSteps: [textStep(7, "response")] }, [retry(2, 6)], 8],
  ["压缩上下文中", { contextCompactions: [COMPACTING] }, [retry(2, 6)], 3],
  ["已处理 7s", { status: "complete" }, [retry(2, 6), END], 99],
  ["已处理 1s · 修改失败", { status: "complete" }, FAILED_EDIT, 99],
  ["已处理 1s", { status: "complete", proposalIds: ["p"] }, FAILED_EDIT, 99],
  ["已处理 1s", { status: "cancelled" }, [], 99],
  ["已处理 1s", { createdAt: "昨天" }, [], 99],
])("%s (%#)", (label, message, events, now) => {
  expect(processingLabel(reply(message), events, REPLY_START + now * 1000)).toBe(label);
});
