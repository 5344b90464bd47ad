import type { TLocalizedValidationError } from "typebox/error";
import { Check, Errors } from "typebox/value";
import type { ToolDeclaration } from "@/agent/transport/messages/message";
import { textStart } from "@/domain/core/text/cut-text";
import { coerceWithJsonSchema, dropRefusedBlanks, normalizeOptionalNulls } from "./argument-repair";

const QUOTE_MAX_LENGTH = 200;

export type Tool = Pick<ToolDeclaration, "name" | "parameters">;

export interface Call {
  readonly name: string;
  readonly arguments: unknown;
}

/**
 * A copy of the call's arguments that fits the tool's schema, repaired where that is needed. The text
 * of the error goes back to the model, which corrects its call by it.
 */
export function validateToolArguments({ parameters }: Tool, call: Call): unknown {
  const given = structuredClone(call.arguments);
  if (Check(parameters, given)) return given;
  // Not typebox's `Convert`: it makes the text "null" of null, and 5 of "5.5".
  const coerced = coerceWithJsonSchema(normalizeOptionalNulls(given, parameters), parameters);
  const repaired = dropRefusedBlanks(coerced, parameters);
  if (Check(parameters, repaired)) return repaired;

  const lines = Errors(parameters, repaired).map(
    (error) => `  - ${pathOf(error)}: ${messageOf(error)}`,
  );
  throw new Error(
    [
      `Validation failed for tool "${call.name}":`,
      lines.join("\n") || "Unknown validation error",
      "",
      "Received arguments:",
      JSON.stringify(call.arguments, shortened, 2),
    ].join("\n"),
  );
}

/** The model has the whole text in its own call: a chapter need not be sent back. */
function shortened(_name: string, value: unknown): unknown {
  if (typeof value !== "string" || value.length <= QUOTE_MAX_LENGTH) return value;
  return `${textStart(value, QUOTE_MAX_LENGTH)} (${value.length} characters)`;
}

function pathOf(error: TLocalizedValidationError): string {
  const path = error.instancePath.slice(1).replaceAll("/", ".");
  const missing = error.keyword === "required" ? error.params.requiredProperties[0] : undefined;
  return [path, missing].filter(Boolean).join(".") || "root";
}

const ID_PATH = /(?:^|[/_])ids?(?:\/\d+)?$/;

/** Three of the library's texts don't say what to send instead. */
function messageOf(error: TLocalizedValidationError): string {
  if (error.keyword === "pattern" && ID_PATH.test(error.instancePath)) {
    return `${error.message}; copy a whole id from the context or a tool's result, not a title`;
  }
  if (error.keyword === "boolean") return "is not a known property; leave it out";
  if (error.keyword === "enum") return `${error.message}: ${error.params.allowedValues.join(", ")}`;
  return error.message;
}
