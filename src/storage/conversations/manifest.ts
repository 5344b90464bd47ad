import { safeParse } from "@/domain/core/schema";
import { jsonIn } from "@/storage/files/validated-json";
import type { ConversationBlobReference } from "./files";
import { type ConversationFileManifest, conversationFileManifestSchema } from "./files";

export function manifestTextOf(index: ConversationBlobReference): string {
  const manifest = { schemaVersion: 5, format: "quillmere.conversation", index };
  return `${JSON.stringify(manifest)}\n`;
}

/** Undefined for the text of an older conversation file, and for a damaged one. */
export function manifestIn(text: string): ConversationFileManifest | undefined {
  const result = safeParse(conversationFileManifestSchema, jsonIn(text));
  return result.success ? result.output : undefined;
}

/** Whether an invalid text was meant to be a manifest; older conversations have lower versions. */
export function isDamagedManifest(text: string): boolean {
  const content = jsonIn(text);
  if (typeof content !== "object" || content === null) return false;
  return "schemaVersion" in content && Number(content.schemaVersion) >= 5;
}
