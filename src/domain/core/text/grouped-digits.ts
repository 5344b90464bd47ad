/** A whole number with a comma before each three digits, whatever the device's language. */
export function groupedDigits(count: number): string {
  return String(count).replace(/\B(?=(\d{3})+$)/g, ",");
}
