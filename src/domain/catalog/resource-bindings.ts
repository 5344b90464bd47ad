/*
 * Defines which material and skill libraries are bound to one work, sorted by kind, and derives
 * views of that record. A new record is built empty and parsed by the same schema that checks
 * existing ones. For use, the two maps by kind are flattened into one list whose items carry their
 * domain and kind. Repeated ids are accepted by the schema; duplicateAgentResourceLibraryIds finds
 * them separately.
 */
import * as v from "valibot";
import { wholeNumberSchema, workspaceTimestampSchema } from "@/domain/core/field-schemas";
import { parse, type RecordOf, rules } from "@/domain/core/schema";
import { workspaceStableIdSchema } from "@/domain/core/workspace-ids";
import {
  projectMatchesWorkspaceType,
  type WorkspaceType,
  workspaceTypeSchema,
} from "@/domain/core/workspace-records";
import { MATERIAL_KINDS, SKILL_KINDS } from "./kinds";
import { resourceCatalogIdSchema } from "./resource-ids";

export const AGENT_MATERIAL_KINDS = MATERIAL_KINDS;
export const AGENT_SKILL_KINDS = SKILL_KINDS;

/**
 * The domain selects the branch, so a skill binding can't carry a kind that only materials have,
 * or the reverse.
 */
export const agentResourceLibraryBindingSchema = v.variant("domain", [
  v.strictObject({
    domain: v.literal("material"),
    kind: v.picklist(AGENT_MATERIAL_KINDS),
    libraryId: resourceCatalogIdSchema,
  }),
  v.strictObject({
    domain: v.literal("skill"),
    kind: v.picklist(AGENT_SKILL_KINDS),
    libraryId: resourceCatalogIdSchema,
  }),
]);
export type AgentResourceLibraryBinding = RecordOf<typeof agentResourceLibraryBindingSchema>;

const libraryIdsSchema = v.pipe(v.array(resourceCatalogIdSchema), v.maxLength(1000));

/** The libraries that the agents of one work may use. */
export const agentResourceBindingsSchema = v.pipe(
  v.strictObject({
    schemaVersion: v.literal(1),
    projectId: workspaceStableIdSchema,
    workspaceType: workspaceTypeSchema,
    revision: wholeNumberSchema(0),
    linkedMaterialIdsByKind: v.strictObject(
      v.entriesFromList(AGENT_MATERIAL_KINDS, libraryIdsSchema),
    ),
    linkedSkillIdsByKind: v.strictObject(v.entriesFromList(AGENT_SKILL_KINDS, libraryIdsSchema)),
    updatedAt: workspaceTimestampSchema,
  }),
  rules(({ projectId, workspaceType }, report) => {
    // Needs both fields at once, so it can't be part of either field's own schema. The issue is
    // placed on projectId.
    if (!projectMatchesWorkspaceType(projectId, workspaceType)) {
      report(["projectId"], "Resource binding project id must match its workspace type.");
    }
  }),
);
export type AgentResourceBindings = RecordOf<typeof agentResourceBindingsSchema>;

export function createEmptyAgentResourceBindings(
  projectId: string,
  workspaceType: WorkspaceType,
  updatedAt: string,
): AgentResourceBindings {
  // Parsing makes a mismatched project id or a malformed timestamp throw here. The strict maps
  // require a list for every kind, so a kind added to MATERIAL_KINDS or SKILL_KINDS must be added
  // below too, or each call fails.
  return parse(agentResourceBindingsSchema, {
    schemaVersion: 1,
    projectId,
    workspaceType,
    revision: 0,
    linkedMaterialIdsByKind: { character: [], gimmick: [], plot: [], draft: [], other: [] },
    linkedSkillIdsByKind: { general: [], plot: [], style: [], other: [] },
    updatedAt,
  });
}

export function resourceLibraryBindingsFromState(
  bindings: AgentResourceBindings,
): readonly AgentResourceLibraryBinding[] {
  // Walks the constant list instead of the record's own keys, so the result doesn't depend on the
  // order in which the record was written.
  const materials = AGENT_MATERIAL_KINDS.flatMap((kind) =>
    bindings.linkedMaterialIdsByKind[kind].map(
      (libraryId) => ({ domain: "material", kind, libraryId }) as const,
    ),
  );
  const skills = AGENT_SKILL_KINDS.flatMap((kind) =>
    bindings.linkedSkillIdsByKind[kind].map(
      (libraryId) => ({ domain: "skill", kind, libraryId }) as const,
    ),
  );
  return [...materials, ...skills];
}

/** The libraries that are bound more than once, in the order of their second binding. */
export function duplicateAgentResourceLibraryIds(
  idsByKind: Readonly<Record<string, readonly string[]>>,
): readonly string[] {
  const seen = new Set<string>();
  const duplicates = new Set<string>();
  // For { character: ["a"], plot: ["a", "b"], other: ["b", "a"] } the ids run a, a, b, b, a: "a"
  // is noted at the second place, "b" at the fourth, and the last "a" changes nothing. A repeat
  // within one kind counts as well.
  for (const id of Object.values(idsByKind).flat()) {
    if (seen.has(id)) duplicates.add(id);
    // Must follow the test above, or each id would count as its own duplicate.
    seen.add(id);
  }
  return [...duplicates];
}
