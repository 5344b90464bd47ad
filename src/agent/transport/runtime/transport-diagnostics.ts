/** Takes small records about requests. They hold counts and kinds, never a key, address or text. */
export type TransportDiagnosticSink = (record: object) => void;

export type TransportResponseKind = "event-stream" | "json" | "other" | "unavailable";

export function logModelTransportDiagnostic(record: object): void {
  console.warn(`[QuillmereTransport] ${JSON.stringify(record)}`);
}

export function classifyTransportResponse(
  headers: Readonly<Record<string, string>>,
): TransportResponseKind {
  const header = Object.entries(headers).find(([name]) => name.toLowerCase() === "content-type");
  const type = header?.[1].toLowerCase() ?? "";
  if (type.includes("text/event-stream")) return "event-stream";
  if (type.includes("json")) return "json";
  return type === "" ? "unavailable" : "other";
}
