import { promptWithAttachments } from "@/domain/conversation/attachments/attachments";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import {
  CONSERVATIVE_TEXT_TOKEN_WEIGHTS,
  estimateTextTokens,
} from "@/domain/conversation/token-estimate";
import { QuillmereError } from "@/domain/core/app-error";
import { resolveModelCapabilities } from "@/domain/models/capabilities";
import { failIfStopped, SummaryFailure } from "./summary-failure";
import {
  initialSummaryPrompt,
  summaryLengthInstruction,
  updateSummaryPrompt,
} from "./summary-prompts";
import {
  estimateSummaryRequestTokens,
  requestSummary,
  SUMMARY_WINDOW_RESERVE,
  type SummaryRuntime,
} from "./summary-request";
import type { ContextTaskKind } from "./task-kind";

export interface Summarization {
  readonly runtime: SummaryRuntime;
  /** Oldest first. */
  readonly messages: readonly ChatMessage[];
  /** The checkpoint that these messages continue. */
  readonly previousSummary?: string | undefined;
  readonly task: ContextTaskKind;
  readonly targetTokens: number;
  readonly signal: AbortSignal;
}

const MAX_REQUESTS = 32;
const MIN_SEGMENT_TOKENS = 256;
const SEGMENT_SHARE_OF_ROOM = 0.7;

/** Cuts the transcript into segments that fit the model, and merges each into the summary so far. */
export async function summarizeConversation(input: Summarization): Promise<string> {
  const { runtime, signal } = input;
  let transcript = input.messages.map(transcriptEntry).join("\n\n");
  let summary = input.previousSummary;
  for (let requests = 0; transcript !== ""; requests++) {
    failIfStopped(signal);
    const room = segmentRoom(runtime, requestText("", summary, input));
    if (room < MIN_SEGMENT_TOKENS) {
      throw new QuillmereError(
        "configuration",
        "摘要模型窗口不足以保留已有检查点，请选择更大窗口的模型。原上下文已保留。",
      );
    }
    // Each request is paid for, also when the summary is given up in the end.
    if (requests + estimateRequests(transcript, room, summary, input) > MAX_REQUESTS) {
      throw new QuillmereError(
        "configuration",
        "较早对话需要过多摘要请求，请选择更大窗口的摘要模型。原上下文已保留。",
      );
    }
    const length = segmentLength(transcript, room);
    const text = requestText(transcript.slice(0, length), summary, input);
    summary = await requestSummary(runtime, text, signal);
    transcript = transcript.slice(length);
  }
  if (!summary) throw new SummaryFailure("empty");
  return summary;
}

/** Before the first request, a summary of half the wanted length is expected. */
function estimateRequests(
  transcript: string,
  room: number,
  summary: string | undefined,
  input: Summarization,
): number {
  const rest = estimateTextTokens(transcript, CONSERVATIVE_TEXT_TOKEN_WEIGHTS) - room;
  if (rest <= 0) return 1;
  const expected = summary ?? "要".repeat(input.targetTokens / 2);
  const laterRoom = segmentRoom(input.runtime, requestText("", expected, input));
  return 1 + Math.ceil(rest / Math.max(MIN_SEGMENT_TOKENS, laterRoom));
}

/** The UTF-16 units of the longest start of whole characters that stays within the limit. */
function segmentLength(text: string, tokenLimit: number): number {
  const { ascii, nonAscii } = CONSERVATIVE_TEXT_TOKEN_WEIGHTS;
  let tokens = 0;
  let length = 0;
  while (length < text.length) {
    const codePoint = text.codePointAt(length) ?? 0;
    tokens += codePoint <= 127 ? ascii : nonAscii;
    if (tokens > tokenLimit) break;
    length += codePoint > 0xffff ? 2 : 1;
  }
  return length;
}

function transcriptEntry({ id, role, content, attachments }: ChatMessage): string {
  const speaker = role === "user" ? "用户" : "助手";
  return `[${speaker} ${id}]\n${promptWithAttachments(content, attachments)}`;
}

function requestText(
  segment: string,
  summary: string | undefined,
  { task, targetTokens }: Summarization,
): string {
  return [
    ...(summary ? [`<previous-summary>\n${summary}\n</previous-summary>`] : []),
    `<conversation>\n${segment}\n</conversation>`,
    summary ? updateSummaryPrompt(task) : initialSummaryPrompt(task),
    summaryLengthInstruction(targetTokens),
  ].join("\n\n");
}

/** The tokens that a segment may take beside the rest of its request. */
function segmentRoom({ config }: SummaryRuntime, restOfRequest: string): number {
  const { contextWindow, maxTokens } = resolveModelCapabilities(config);
  const replyReserve = Math.min(maxTokens, Math.floor(contextWindow * 0.25));
  const taken = replyReserve + SUMMARY_WINDOW_RESERVE + estimateSummaryRequestTokens(restOfRequest);
  return Math.floor((contextWindow - taken) * SEGMENT_SHARE_OF_ROOM);
}
