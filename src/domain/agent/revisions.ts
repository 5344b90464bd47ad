import * as v from "valibot";
import { trimmedTextSchema, wholeNumberSchema } from "@/domain/core/field-schemas";
import type { RecordOf } from "@/domain/core/schema";
import { sha256Hex, utf8Encode } from "@/domain/core/sha256";
import { codePointCount } from "@/domain/core/text/code-points";
import { targetLaneSchema } from "./fields";

const CONTENT_REVISION = /^sha256:[0-9a-f]{64}$/;

export function isContentRevisionValue(text: string): boolean {
  return CONTENT_REVISION.test(text);
}

const contentRevisionValueSchema = v.pipe(
  v.string(),
  v.check(isContentRevisionValue, "Expected sha256: and 64 lower-case hexadecimal digits."),
);

/** A text as it was read. */
export const contentRevisionSchema = v.strictObject({
  kind: v.literal("content"),
  value: contentRevisionValueSchema,
  // Unicode code points.
  characterCount: wholeNumberSchema(0),
});
export type ContentRevision = RecordOf<typeof contentRevisionSchema>;

/** Hashes in script, which suits a document (9 ms a chapter on a phone) but not a novel's index. */
export function sha256ContentRevision(text: string): string {
  return `sha256:${sha256Hex(utf8Encode(text))}`;
}

export function revisionForContent(text: string): ContentRevision {
  return {
    kind: "content",
    value: sha256ContentRevision(text),
    characterCount: codePointCount(text),
  };
}

const countedOrNamedSchema = v.union([wholeNumberSchema(0), trimmedTextSchema(1, 512)]);

/** A book's manifest revision, or the `updatedAt` of a novel's index. */
export const structureRevisionSchema = v.strictObject({
  kind: v.literal("structure"),
  value: countedOrNamedSchema,
});

/** The libraries bound to a work. */
export const resourceBindingsRevisionSchema = v.strictObject({
  kind: v.literal("resource-bindings"),
  value: countedOrNamedSchema,
});

const agentRevisionSchema = v.variant("kind", [
  contentRevisionSchema,
  structureRevisionSchema,
  resourceBindingsRevisionSchema,
]);
export type AgentRevision = RecordOf<typeof agentRevisionSchema>;

/** The revision that a change is based on; it is refused once this lane has another one. */
export const agentBaseRevisionSchema = v.strictObject({
  targetLane: targetLaneSchema,
  revision: agentRevisionSchema,
});
export type AgentBaseRevision = RecordOf<typeof agentBaseRevisionSchema>;

export function sameAgentRevision(one: AgentRevision, other: AgentRevision): boolean {
  return one.kind === other.kind && one.value === other.value;
}
