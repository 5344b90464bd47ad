import { type Schema, safeParse } from "@/domain/core/schema";

/** What a schema finds wrong with a record, each as "path: message", or nothing. */
export function issuesOf(schema: Schema<unknown>, record: unknown): string[] {
  const result = safeParse(schema, record);
  return result.success ? [] : result.error.message.split("\n");
}
