/** In the device's own date-and-time format. */
export function localTime(isoTime: string): string {
  return new Date(isoTime).toLocaleString();
}

export function failureText(failure: unknown, fallback: string): string {
  return (failure instanceof Error && failure.message) || fallback;
}
