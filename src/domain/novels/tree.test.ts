import { expect, test } from "vitest";
import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import { isLongWorkspaceDocumentReadOnly } from "@/domain/standalone/documents";
import { smallNovel } from "../../../tests/support/works/small-novel";
import { smallNovelManifest } from "../../../tests/support/works/small-novel-manifest";
import { projectLongWorkspaceTree } from "./tree";

/** Chapters 1 to 4 are recorded, 2 to 4 by the latest commit. */
const INDEX = smallNovel();
const NODES = nodesIn(projectLongWorkspaceTree(smallNovelManifest(), INDEX));

test("the ledger seals what all chapters but the last recorded one hand on", () => {
  const sealed = NODES.filter(
    ({ readOnly, document }) => readOnly && !isView(document?.documentId),
  );
  const files = ["character-state", "handoff", "continuity:foreshadowing-changes"];
  expect(sealed.map(({ document }) => document?.documentId)).toEqual(
    [1, 2, 3].flatMap((chapter) => files.map((file) => `file_chapter_${chapter}:${file}`)),
  );
});

test("the ledger's files say whose they are, also after a character is renamed", () => {
  const [files] = INDEX.chapters;
  const [character] = INDEX.characters;
  if (!files || !character) throw new Error("The novel is too small.");
  const { characterState: file } = files;
  const record = { characterId: character.id, currentState: file, history: file };
  const chapters = [{ ...files, characterContinuity: [record] }];
  for (const name of ["程汐", "程夕"]) {
    const index = { ...INDEX, chapters, characters: [{ ...character, name }] };
    const nodes = nodesIn(projectLongWorkspaceTree(smallNovelManifest(), index));
    const labels = nodes.map(({ label }) => label).filter((label) => label.startsWith(name));
    expect(labels).toEqual(expect.arrayContaining([`${name} · 当前状态`, `${name} · 历史轨迹`]));
  }
});

test("a copy of a novel opens its own documents, though it shares every record", () => {
  const id = "longbook_copy";
  const copy = projectLongWorkspaceTree({ ...smallNovelManifest(), id }, { ...INDEX, bookId: id });
  expect(new Set(nodesIn(copy).map(({ projectId }) => projectId))).toEqual(new Set([id]));
});

test("the drawer marks exactly the documents that a save would refuse", () => {
  for (const { document, readOnly } of NODES) {
    if (document) expect(isLongWorkspaceDocumentReadOnly(INDEX, document)).toBe(readOnly);
  }
  const sealed = NODES.find(({ id }) => id.endsWith("chapter_1:handoff"))?.document;
  if (!sealed) throw new Error("The chapter hands nothing on.");
  for (const other of [
    { documentPath: "long/elsewhere.md" },
    { projectId: "longbook_other" },
    { workspaceType: "short" as const },
  ]) {
    expect(isLongWorkspaceDocumentReadOnly(INDEX, { ...sealed, ...other })).toBe(false);
  }
});

test("recorded chapters keep their places in both lists of chapters", () => {
  const locked = NODES.filter(({ orderLocked }) => orderLocked).map(
    ({ id }) => id.split(":document:")[1],
  );
  expect(locked).toEqual(
    ["card", "body"].flatMap((role) => [1, 2, 3, 4].map((n) => `file_chapter_${n}:${role}`)),
  );
});

function nodesIn(node: WorkspaceTreeNode): readonly WorkspaceTreeNode[] {
  return [node, ...node.children.flatMap(nodesIn)];
}

function isView(documentId = ""): boolean {
  return documentId.startsWith("file_view:");
}
