import { type Schema, SchemaValidationError, safeParse } from "@/domain/core/schema";
import type { FileTreeBackend } from "./backend/file-tree-backend";

export class InvalidWorkspaceJsonError extends Error {
  override readonly name = "InvalidWorkspaceJsonError";

  constructor(
    readonly path: string,
    options?: ErrorOptions,
  ) {
    super(`Invalid JSON data in workspace file: ${path}`, options);
  }
}

export async function readValidatedJson<T>(
  backend: FileTreeBackend,
  path: string,
  schema: Schema<T>,
): Promise<T> {
  const text = await backend.read(path);
  const result = safeParse(schema, jsonIn(text));
  if (!result.success) throw new InvalidWorkspaceJsonError(path, { cause: result.error });
  return result.output;
}

/** Undefined for a text that is not JSON; no schema of a stored record accepts that. */
export function jsonIn(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** For the failure of a read: only that of the device fails again. */
export function nullIfDamaged(failure: unknown): null {
  if (failure instanceof SyntaxError || failure instanceof SchemaValidationError) return null;
  throw failure;
}
