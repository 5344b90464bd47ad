/*
 * Tests how documents are looked up in the trees of two works, which one a work opens with, and
 * which are read-only. One tree is projected from the small novel, the other is built by hand so
 * that depth and order are known.
 */
import { expect, test } from "vitest";
import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import { projectLongWorkspaceTree } from "@/domain/novels/tree";
import { firstWorkspaceDocumentSelection } from "@/domain/standalone/documents";
import { smallNovel } from "../../../tests/support/works/small-novel";
import { smallNovelManifest } from "../../../tests/support/works/small-novel-manifest";
import { findWorkspaceDocumentSelection, workspaceDocumentIsReadOnly } from "./work-documents";

const novel = projectLongWorkspaceTree(smallNovelManifest(), smallNovel());
const selection = (documentId: string) => ({
  projectId: "story",
  workspaceType: "short" as const,
  documentId,
  documentPath: `${documentId}.md`,
  title: documentId,
});
const node = (changes: Partial<WorkspaceTreeNode>): WorkspaceTreeNode => ({
  id: "story",
  nodeType: "group",
  label: "",
  projectId: "story",
  workspaceType: "short",
  children: [],
  ...changes,
});
/**
 * The order matters: outline comes first but is read-only, and deep comes before body in a
 * depth-first walk but lies one level lower. Only a search by levels that skips read-only nodes
 * arrives at body.
 */
const story = node({
  children: [
    node({ document: selection("outline"), readOnly: true }),
    node({ children: [node({ document: selection("deep") })] }),
    node({ document: selection("body"), characterStateDocument: selection("state") }),
  ],
});
const trees = [novel, story];

test("a document is found in its own work, a section's character state as well", () => {
  expect(findWorkspaceDocumentSelection(trees, "story", "state")).toEqual(selection("state"));
  expect(findWorkspaceDocumentSelection(trees, novel.projectId, "state")).toBeNull();
});

test("a work opens with the writable document nearest to its root", () => {
  expect(firstWorkspaceDocumentSelection(trees, "story")).toEqual(selection("body"));
  expect(firstWorkspaceDocumentSelection([node({})], "story")).toBeNull();
});

// The state document shares a node with body and so its writability. An unknown document or work
// counts as read-only.
test.each([
  ["story", "outline", true],
  ["story", "state", false],
  ["story", "unknown", true],
  ["unknown", "body", true],
  [novel.projectId, "file_chapter_5:body", false],
  [novel.projectId, "file_chapter_1:handoff", true],
])("in %s, %s is read-only: %s", (projectId, documentId, readOnly) => {
  expect(workspaceDocumentIsReadOnly(trees, projectId, documentId)).toBe(readOnly);
});
