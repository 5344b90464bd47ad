import { isRecord } from "@/domain/core/is-record";
import { type JsonRecord, record } from "./json-values";

export type CallArguments = { readonly value: JsonRecord } | { readonly problem: string };

/**
 * Reads a call's argument text. What is broken is repaired only as far as its meaning is beyond
 * doubt. Nothing that is missing is added, so a text that was cut stays a problem.
 */
export function readCallArguments(text: string): CallArguments {
  try {
    return objectIn(JSON.parse(text));
  } catch (failure) {
    try {
      return objectIn(JSON.parse(repairedJson(text)));
    } catch {
      return { problem: failure instanceof Error ? failure.message : "" };
    }
  }
}

/** Some models write the whole object as JSON text once more. */
function objectIn(parsed: unknown): CallArguments {
  const value = typeof parsed === "string" ? JSON.parse(parsed) : parsed;
  return isRecord(value) ? { value } : { problem: "not an object" };
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is repaired
const SPECIAL = /\\(?:["\\/bfnrt]|u[\da-fA-F]{4})?|["\u0000-\u001f]|,(?=\s*[}\]])/g;
/** What follows the end of a JSON string. In prose, other things follow a quote. */
const AFTER_STRING = /\s*(?:$|:|,\s*["{[\]}\dtfn-]|[}\]]\s*(?:$|[,}\]]))/y;

/**
 * Weak models write almost valid JSON: a chapter's quotes and line breaks without their backslashes.
 * This escapes what a string may not hold as it is, and drops commas after the last entry.
 */
function repairedJson(text: string): string {
  const json = withoutFence(text.trim());
  let inString = false;
  return json.replace(SPECIAL, (found, at: number) => {
    if (!inString) {
      inString = found === '"';
      return found === "," ? "" : found;
    }
    if (found === "," || (found.startsWith("\\") && found.length > 1)) return found;
    if (found === '"') {
      AFTER_STRING.lastIndex = at + 1;
      inString = !AFTER_STRING.test(json);
      if (!inString) return found;
    }
    return JSON.stringify(found).slice(1, -1);
  });
}

/** Takes each character once: some models fill a cut call with blanks up to their limit. */
function withoutFence(text: string): string {
  const lineEnd = text.indexOf("\n");
  const isFenced = /^```(?:json)?$/.test(text.slice(0, lineEnd).trimEnd()) && text.endsWith("```");
  return isFenced ? text.slice(lineEnd, -"```".length) : text;
}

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
