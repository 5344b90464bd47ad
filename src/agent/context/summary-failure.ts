import { QuillmereError } from "@/domain/core/app-error";

const MESSAGES = {
  "first-response": "摘要请求等待首响应超过 180 秒。",
  idle: "摘要请求连续 180 秒没有返回新事件。",
  total: "摘要请求超过 10 分钟。",
  cancelled: "上下文压缩已停止。",
  incomplete: "摘要输出不完整，未生成新检查点。思考与正文共享模型输出上限；",
  empty: "摘要模型没有返回正文。",
  oversized: "摘要超过检查点保存上限。",
  transport: "摘要请求失败或流式连接中断。",
};

const CONTEXT_KEPT = "原上下文已保留。";

export type SummaryFailureKind = keyof typeof MESSAGES;

export class SummaryFailure extends QuillmereError {
  constructor(
    readonly kind: SummaryFailureKind,
    { reason = "", ...options }: { readonly cause?: unknown; readonly reason?: string } = {},
  ) {
    const code = kind === "incomplete" ? "protocol" : "network";
    super(code, `${MESSAGES[kind]}${reason}${CONTEXT_KEPT}`, options);
  }
}

export function failIfStopped(signal: AbortSignal): void {
  if (signal.aborted) throw new SummaryFailure("cancelled");
}
