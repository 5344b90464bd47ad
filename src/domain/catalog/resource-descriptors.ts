import * as v from "valibot";
import { textSchema, trimmedTextSchema, wholeNumberSchema } from "@/domain/core/field-schemas";
import { type RecordOf, type ReportIssue, rules } from "@/domain/core/schema";
import { catalogDomainSchema, materialKindSchema, skillKindSchema } from "./kinds";
import { resourceCatalogIdSchema, resourceRuntimeIdSchema } from "./resource-ids";

const RESULT_MAX_ITEMS = 64;

/** An entry of a bound library, as an agent sees it before reading it. */
export const agentResourceDescriptorSchema = v.pipe(
  v.strictObject({
    domain: catalogDomainSchema,
    runtimeId: resourceRuntimeIdSchema,
    libraryId: resourceCatalogIdSchema,
    entryId: resourceCatalogIdSchema,
    libraryTitle: trimmedTextSchema(1, 256),
    title: trimmedTextSchema(1, 512),
    kind: v.union([materialKindSchema, skillKindSchema]),
    description: textSchema(0, 2000),
    available: v.boolean(),
    unavailableReason: v.nullable(trimmedTextSchema(1, 1000)),
    // When the entry was last changed.
    revision: v.exactOptional(textSchema(1, 256)),
  }),
  rules((entry, report) => {
    const { domain, kind } = entry;
    if (entry.runtimeId !== `${domain}:${entry.libraryId}:${entry.entryId}`) {
      report(["runtimeId"], "Runtime id mismatch.");
    }
    if (entry.available !== (entry.unavailableReason === null)) {
      report(["unavailableReason"], "Availability and unavailable reason disagree.");
    }
    if (domain === "material" && !v.is(materialKindSchema, kind)) {
      report(["kind"], "Material kind mismatch.");
    }
    if (domain === "skill" && !v.is(skillKindSchema, kind)) {
      report(["kind"], "Skill kind mismatch.");
    }
  }),
);
export type AgentResourceDescriptor = RecordOf<typeof agentResourceDescriptorSchema>;

const AGENT_RESOURCE_DIAGNOSTIC_CODES = [
  "library-not-found",
  "library-kind-mismatch", // a skill library bound under another kind than its own
  "duplicate-library-binding", // one library under several kinds
  "entry-not-found", // missing, damaged, or named by a reference that fits none or several
  "entry-format-invalid",
  "legacy-skill-format", // a skill without front matter
  "content-truncated",
  "capacity-exceeded", // more entries than a result may carry
  "out-of-scope", // nothing that this agent may read
] as const;

/** Why something is missing from a result, or cut. */
const agentResourceDiagnosticSchema = v.strictObject({
  code: v.picklist(AGENT_RESOURCE_DIAGNOSTIC_CODES),
  domain: catalogDomainSchema,
  libraryId: v.nullable(resourceCatalogIdSchema),
  entryId: v.nullable(resourceCatalogIdSchema),
  message: trimmedTextSchema(1, 1000),
});
export type AgentResourceDiagnostic = RecordOf<typeof agentResourceDiagnosticSchema>;

/** The diagnostic where only a plain text is carried. */
export function agentResourceDiagnosticText({ code, message }: AgentResourceDiagnostic): string {
  return `[${code}] ${message}`;
}

const resultFields = {
  complete: v.boolean(),
  omittedCount: wholeNumberSchema(0),
  diagnostics: v.pipe(v.array(agentResourceDiagnosticSchema), v.maxLength(1000)),
};

interface ResourceResult {
  readonly complete: boolean;
  readonly omittedCount: number;
  readonly diagnostics: readonly AgentResourceDiagnostic[];
}

function validateCompleteness(result: ResourceResult, report: ReportIssue): void {
  if (result.complete && (result.omittedCount > 0 || result.diagnostics.length > 0)) {
    report(["complete"], "Partial results cannot be complete.");
  }
}

/** Everything that the bound libraries offer. */
export const agentResourceDirectoryResultSchema = v.pipe(
  v.strictObject({ items: v.array(agentResourceDescriptorSchema), ...resultFields }),
  rules((result, report) => validateCompleteness(result, report)),
);
export type AgentResourceDirectoryResult = RecordOf<typeof agentResourceDirectoryResultSchema>;

/** The part of the directory that fits into one result. */
export const agentResourceDescriptorResultSchema = v.pipe(
  v.strictObject({
    items: v.pipe(v.array(agentResourceDescriptorSchema), v.maxLength(RESULT_MAX_ITEMS)),
    ...resultFields,
  }),
  rules((result, report) => validateCompleteness(result, report)),
);
export type AgentResourceDescriptorResult = RecordOf<typeof agentResourceDescriptorResultSchema>;

/** The kind under which an agent finds a material entry, by the entry's stage. */
export function materialStageToKind(stage: string): string {
  switch (stage) {
    case "pacing":
    case "intro":
    case "plot_refine":
      return "plot";
    case "draft_excerpt":
      return "draft";
    default:
      return stage;
  }
}
