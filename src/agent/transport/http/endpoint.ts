/** The base address with a path appended, without query and fragment. */
export function endpoint(baseUrl: string, suffix: string): string {
  const url = new URL(baseUrl);
  const isHttp = url.protocol === "http:" || url.protocol === "https:";
  if (!isHttp || url.username || url.password) throw new Error("Invalid endpoint configuration");
  return `${url.protocol}//${url.host}${url.pathname.replace(/\/+$/, "")}${suffix}`;
}
