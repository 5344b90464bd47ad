/** 1234567 is "1,234,567", whatever the device's locale. */
export function formatContextTokens(tokens: number): string {
  // The outer pattern takes the first run of digits only, so decimals stay ungrouped.
  return String(tokens).replace(/\d+/, (whole) => whole.replace(/\B(?=(?:\d{3})+$)/g, ","));
}

export function formatContextPercentage(percentage: number): string {
  // Otherwise 0.04 would round to "0%".
  if (percentage > 0 && percentage < 0.1) return "<0.1%";
  return `${formatContextTokens(Math.round(percentage * 10) / 10)}%`;
}
