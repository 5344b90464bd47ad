export interface ModelRequestTimeout {
  readonly phase: "first-content" | "idle";
  /** How long was waited, for the author: "5 分钟", "45 秒". */
  readonly window: string;
}

const TIMEOUT_TEXT = /^Model (first-content|idle) timeout \((\d+) ms\)$/;
const MINUTE_MS = 60_000;

/** Reads the transport's time-out text of a failed reply; any other failure gives nothing. */
export function modelRequestTimeout(failure: {
  readonly errorMessage?: string | undefined;
}): ModelRequestTimeout | undefined {
  const [, phase, ms] = TIMEOUT_TEXT.exec(failure.errorMessage ?? "") ?? [];
  if (phase !== "first-content" && phase !== "idle") return undefined;
  return { phase, window: windowText(Number(ms)) };
}

function windowText(ms: number): string {
  if (ms >= MINUTE_MS) return `${Math.round(ms / MINUTE_MS)} 分钟`;
  return `${Math.max(1, Math.round(ms / 1000))} 秒`;
}
