import { readFileSync } from "node:fs";
import { samplePath } from "../samples";
import type { WireApiId } from "./wire-apis";

/** A real provider's answer, with what it means. An error has only the first four fields. */
export interface RecordedAnswer {
  readonly file: string;
  readonly bytes: Uint8Array;
  readonly api: WireApiId;
  readonly status: number;
  readonly text: string;
  readonly thinking: string;
  readonly toolCalls: readonly { id: string | null; name: string; arguments: object | null }[];
  readonly stopReason: string;
  /** `inputTokens` includes the cached ones. */
  readonly usage: Readonly<
    Record<"inputTokens" | "outputTokens" | "cacheReadTokens" | "cacheWriteTokens", number>
  > | null;
}

export function recordedAnswers(): RecordedAnswer[] {
  const read = (file: string) => readFileSync(samplePath("provider-streams", file));
  const expected: Record<string, RecordedAnswer> = JSON.parse(read("expected.json").toString());
  return Object.entries(expected).map(([file, answer]) => ({ ...answer, file, bytes: read(file) }));
}
