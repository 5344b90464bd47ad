import { QuillmereError } from "@/domain/core/app-error";

export function assertRunning(signal: AbortSignal): void {
  if (signal.aborted) throw new QuillmereError("busy", "当前运行已停止。");
}

/** An answer that arrives after the stop is dropped. */
export async function whileRunning<T>(signal: AbortSignal, answer: Promise<T>): Promise<T> {
  const value = await answer;
  assertRunning(signal);
  return value;
}
