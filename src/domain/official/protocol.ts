import { QuillmereError } from "@/domain/core/app-error";
import { type Schema, safeParse } from "@/domain/core/schema";

/** Parses an answer of the service. The error has no cause, since the issues may quote a key. */
export function parseAnswer<T>(schema: Schema<T>, answer: unknown, failureText: string): T {
  const result = safeParse(schema, answer);
  if (!result.success) throw new QuillmereError("protocol", failureText);
  return result.output;
}
