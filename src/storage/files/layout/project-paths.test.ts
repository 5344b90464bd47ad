/*
 * Compares built paths as whole strings, and checks that ids of the wrong form or kind throw
 * instead of giving a path.
 */
import { expect, test } from "vitest";
import { projectAgentProposalPath, projectRootPath, selectionFilePath } from "./project-paths";

test("a work's files lie in a folder named by its id, and only under its own kind", () => {
  const selection = {
    workspaceType: "long",
    projectId: "longbook_a",
    documentPath: "long/chapters/one/body.md",
  } as const;
  expect(selectionFilePath(selection)).toBe(
    "catalog-projects/long-books/longbook_a/long/chapters/one/body.md",
  );
  expect(projectAgentProposalPath("script", "script_a", "proposal_1")).toBe(
    "catalog-projects/books/script_a/agent/proposals/proposal_1.json",
  );
  expect(() => projectRootPath("short", "longbook_a")).toThrow(
    "Project id does not match short: longbook_a",
  );
  expect(() => projectRootPath("short", "../book_a")).toThrow('Invalid workspace id: "../book_a"');
  // The proposal id is checked before the project id, so the error names "question_1" although "no
  // id" is passed as well.
  expect(() => projectAgentProposalPath("short", "no id", "question_1")).toThrow(
    'Invalid proposal_ id: "question_1"',
  );
});
