import type { Prices, Usage } from "@/agent/transport/messages/message";

/** With the two counts that only some providers report. */
export interface SummaryUsage extends Usage {
  readonly cacheWrite1h?: number;
  readonly reasoning?: number;
}

export function combineUsage(a: SummaryUsage, b: SummaryUsage): SummaryUsage {
  const optionalSum = (field: "cacheWrite1h" | "reasoning") =>
    (a[field] ?? b[field]) !== undefined && { [field]: (a[field] ?? 0) + (b[field] ?? 0) };
  return {
    ...sumByKind(a, b),
    ...optionalSum("cacheWrite1h"),
    ...optionalSum("reasoning"),
    totalTokens: a.totalTokens + b.totalTokens,
    cost: { ...sumByKind(a.cost, b.cost), total: a.cost.total + b.cost.total },
  };
}

function sumByKind(a: Prices, b: Prices): Prices {
  return {
    input: a.input + b.input,
    output: a.output + b.output,
    cacheRead: a.cacheRead + b.cacheRead,
    cacheWrite: a.cacheWrite + b.cacheWrite,
  };
}
