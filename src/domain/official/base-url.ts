/** The address that all paths of the official service start from, or "" for an unusable value. */
export function publicDataBaseUrl(value: unknown): string {
  const url = typeof value === "string" ? plainHttpUrl(value.trim()) : undefined;
  if (url?.hash !== "") return "";
  return url.origin + url.pathname.replace(/\/+$/, "").replace(/\/v1(?:beta)?$/, "");
}

/** An HTTP(S) address without credentials and without a query. */
export function plainHttpUrl(address: string): URL | undefined {
  try {
    const url = new URL(address);
    const isPlain = url.username === "" && url.password === "" && url.search === "";
    return isPlain && /^https?:$/.test(url.protocol) ? url : undefined;
  } catch {
    return undefined; // no address at all
  }
}
