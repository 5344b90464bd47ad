// These set fields of the body that they are given, and replace what is nested in it by copies.
import { record } from "@/agent/transport/http/json-values";
import type { Payload } from "@/agent/transport/stream/model-api";

/** Replaces each entry of a list field; a body without that list stays as it is. */
export function mapEntries(
  body: Payload,
  field: string,
  change: (entry: Readonly<Payload>) => Payload,
): void {
  const entries = body[field];
  if (Array.isArray(entries)) body[field] = entries.map((entry) => change(record(entry)));
}

export function renameRole(body: Payload, from: string, to: string): void {
  mapEntries(body, "messages", (message) =>
    message.role === from ? { ...message, role: to } : message,
  );
}

export function moveTokenLimit(body: Payload, from: string, to: string): void {
  if (typeof body[from] !== "number") return;
  body[to] = body[from];
  delete body[from];
}
