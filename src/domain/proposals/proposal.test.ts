import { expect, test } from "vitest";
import { type Schema, safeParse } from "@/domain/core/schema";
import {
  STAGED_AT,
  sectionEditBatch,
  sectionEditProposal,
} from "../../../tests/support/works/proposals";
import { bookWorkspaceOperationBatchSchema } from "./book-batch";
import { agentProposalIntentSchema } from "./intent";
import { agentProposalSchema } from "./proposal";

const batch = sectionEditBatch();
const [write] = batch.documentWrites;
const [edit] = batch.operations;

test.each<[string[], object]>([
  [[], {}],
  [["Pending proposal is undecided."], { decidedAt: STAGED_AT }],
  [["Decided proposal needs a timestamp."], { status: "accepting" }],
  [["Applied timestamp/status mismatch."], { status: "applied", decidedAt: STAGED_AT }],
  [["Discard requires an applied restore point."], { discardedAt: STAGED_AT }],
  [["Proposal contains no changes."], { operations: [], documentWrites: [] }],
  [["Invalid continuity proposal."], { kind: "continuity-commit" }],
  [["Book batch/proposal mismatch."], { projectId: "book_other" }],
  [
    ["Base revision character count does not match previous content."],
    { documentWrites: [{ ...write, beforeContent: "雨停了" }] },
  ],
  [
    ["Destructive impact always requires manual approval."],
    { impactPreview: { ...batch.impactPreview, destructive: true } },
  ],
])("a proposal has the issues %j", (issues, changes) => {
  expect(issuesOf(agentProposalSchema, { ...sectionEditProposal(), ...changes })).toEqual(issues);
});

test.each<[string[], object]>([
  [["Result manifest must advance."], { resultManifest: batch.baseManifest }],
  [["Each primary lane may change once."], { operations: [edit, edit] }],
  [["Book impact counts mismatch."], { documentWrites: [{ ...write, finalContent: "" }] }],
  [
    ["Operation does not match manifest change.", "Impact does not match operations."],
    { operations: [{ kind: "delete", target: edit?.target, cascadeTargets: [] }] },
  ],
  [
    ["Impact lanes mismatch."],
    { impactPreview: { ...batch.impactPreview, affectedTargetLanes: [] } },
  ],
])("a book batch has the issues %j", (issues, changes) => {
  expect(issuesOf(bookWorkspaceOperationBatchSchema, { ...batch, ...changes })).toEqual(issues);
});

test("an intent touches at least one file, and each only once", () => {
  const file = { path: "a.md", expectedContentRevision: write?.baseRevision };
  const issues = (fileWrites: object[], fileDeletes: object[]) =>
    issuesOf(agentProposalIntentSchema, {
      schemaVersion: 1,
      operationId: "operation_1",
      projectId: "book_1",
      workspaceType: "short",
      proposalId: "proposal_1",
      proposalRevision: 1,
      fileWrites,
      fileDeletes,
      createdAt: STAGED_AT,
    });
  expect(issues([], [file])).toEqual([]);
  expect(issues([], [])).toEqual(["Intent contains no file operation."]);
  expect(issues([{ ...file, contentType: "json", content: "" }], [file])).toEqual([
    "JSON write needs a .json path.",
    "Intent paths must be unique.",
  ]);
});

function issuesOf(schema: Schema<unknown>, value: unknown): string[] {
  const result = safeParse(schema, value);
  return result.success ? [] : result.error.issues.map(({ message }) => message);
}
