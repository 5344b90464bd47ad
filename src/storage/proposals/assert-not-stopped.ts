/** Called before a step that writes; once it has begun, the step runs to its end. */
export function assertNotStopped(signal?: AbortSignal): void {
  if (signal?.aborted) throw new Error("智能体运行已停止。");
}

/** Checks before and after a read, so that a stopped run never receives a late result. */
export async function unlessStopped<T>(signal: AbortSignal, read: () => Promise<T>): Promise<T> {
  assertNotStopped(signal);
  const result = await read();
  assertNotStopped(signal);
  return result;
}
