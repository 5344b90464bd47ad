/*
 * Describes and checks the snapshot that a run starts from: the work's identity, its instructions,
 * revisions, directory, resources and the proposals still waiting. The strict object checks the
 * fields one by one. The rules after it then compare fields with one another, mostly against
 * `workspaceType`, so that parts gathered from different works or kinds of work don't pass as one
 * context.
 */
import * as v from "valibot";
import { agentResourceDescriptorResultSchema } from "@/domain/catalog/resource-descriptors";
import {
  trimmedTextSchema,
  wholeNumberSchema,
  workspaceTimestampSchema,
  workspaceTitleSchema,
} from "@/domain/core/field-schemas";
import { type RecordOf, rules } from "@/domain/core/schema";
import { codePointCount } from "@/domain/core/text/code-points";
import { projectMatchesWorkspaceType } from "@/domain/core/workspace-records";
import { writingAgentDirectorySnapshotSchema } from "./directory-snapshot";
import { agentProjectIdSchema, agentWorkspaceTypeSchema, targetLaneSchema } from "./fields";
import { resourceBindingsRevisionSchema, structureRevisionSchema } from "./revisions";
import { writingAgentTargetSchema } from "./targets";

/**
 * A longer list fails the parse; it is not cut. Whoever builds the context has to stay within this
 * number.
 */
export const MAX_PENDING_PROPOSAL_SUMMARIES = 1000;
/**
 * Applies after trimming, with at least one character left. A longer summary is refused, not
 * shortened, and takes the whole context with it.
 */
export const PENDING_PROPOSAL_SUMMARY_MAX_LENGTH = 2000;

/** A proposal that is staged but not written; the model must not take it for a fact. */
const pendingAgentProposalSummarySchema = v.strictObject({
  id: v.pipe(v.string(), v.startsWith("proposal_")),
  revision: wholeNumberSchema(1),
  targetLane: targetLaneSchema,
  summary: trimmedTextSchema(1, PENDING_PROPOSAL_SUMMARY_MAX_LENGTH),
  factStatus: v.literal("pending-not-fact"),
  createdAt: workspaceTimestampSchema,
});
export type PendingAgentProposalSummary = RecordOf<typeof pendingAgentProposalSummarySchema>;

/** The snapshot of one work from which a run starts. */
export const writingAgentRuntimeContextSchema = v.pipe(
  v.strictObject({
    schemaVersion: v.literal(1),
    agentId: agentWorkspaceTypeSchema,
    projectId: agentProjectIdSchema,
    workspaceType: agentWorkspaceTypeSchema,
    title: workspaceTitleSchema,
    genre: workspaceTitleSchema,
    agentsMd: v.pipe(
      v.string(),
      v.check(
        (text) => codePointCount(text) <= 10_000,
        "AGENTS.md exceeds the 10,000 Unicode character budget.",
      ),
    ),
    structureRevision: structureRevisionSchema,
    resourceBindingsRevision: resourceBindingsRevisionSchema,
    activeTarget: v.nullable(writingAgentTargetSchema),
    directory: writingAgentDirectorySnapshotSchema,
    materialResources: agentResourceDescriptorResultSchema,
    skillResources: agentResourceDescriptorResultSchema,
    pendingProposals: v.pipe(
      v.array(pendingAgentProposalSummarySchema),
      v.maxLength(MAX_PENDING_PROPOSAL_SUMMARIES),
    ),
  }),
  rules((context, report) => {
    // None of the checks below returns early, so one mismatch doesn't keep the others from being
    // looked at.
    const { workspaceType, activeTarget } = context;
    if (!projectMatchesWorkspaceType(context.projectId, workspaceType)) {
      report(["projectId"], "Project/type mismatch.");
    }
    // The agent is named by the type of work it serves, so the two fields must hold the same
    // value: "script" with "short" is reported.
    if (context.agentId !== workspaceType) report(["agentId"], "Agent/workspace mismatch.");
    // Null passes: a work can be open with nothing in focus.
    if (activeTarget && activeTarget.workspaceType !== workspaceType) {
      report(["activeTarget"], "Target/workspace mismatch.");
    }
    // Compares two yes-or-no answers, which covers both directions. A "long" work needs a "long"
    // directory, and "short" or "script" must not have one: for "script" with a "long" directory,
    // false differs from true and it is reported.
    if ((workspaceType === "long") !== (context.directory.kind === "long")) {
      report(["directory"], "Directory/workspace mismatch.");
    }
    // One entry of another domain is enough to refuse the context; an empty list passes. The two
    // lists share a schema, so only this check and the next notice when they are swapped.
    if (context.materialResources.items.some(({ domain }) => domain !== "material")) {
      report(["materialResources"], "Expected material descriptors.");
    }
    if (context.skillResources.items.some(({ domain }) => domain !== "skill")) {
      report(["skillResources"], "Expected skill descriptors.");
    }
  }),
);
export type WritingAgentRuntimeContext = RecordOf<typeof writingAgentRuntimeContextSchema>;
