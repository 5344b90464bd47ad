import { isRecord } from "@/domain/core/is-record";
import { type JsonRecord, record } from "./json-values";

/** The arguments of a tool call: JSON text or, from some providers, the parsed object. */
export type ToolArguments = string | JsonRecord;

/** An empty object adds nothing, like an empty text: providers open a call with either. */
export function toolArguments(value: unknown): ToolArguments {
  if (typeof value === "string") return value;
  if (!isRecord(value ?? {})) return JSON.stringify(value); // the model is told of it
  const fields = record(value);
  return Object.keys(fields).length > 0 ? fields : "";
}

export function argumentText(value: ToolArguments): string {
  return typeof value === "string" ? value : JSON.stringify(value);
}

export function objectJson(text: string): JsonRecord {
  return argumentRecord(JSON.parse(text || "{}"));
}

export function argumentRecord(value: unknown): JsonRecord {
  if (!isRecord(value)) throw new Error("Invalid tool JSON protocol");
  return value;
}
