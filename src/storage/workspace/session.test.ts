/*
 * Runs session storage and start-up recovery against an in-memory device. Two books made from one
 * fixture supply the registry, the trees and the selections, so the expected documents come from
 * the trees themselves. Some tests use the repository alone and write files beneath it; the others
 * go through `start`, which stores a session, resolves it and reads the result back from the
 * device. A fixed time keeps whole sessions comparable.
 */
import { expect, test } from "vitest";
import { projectBookWorkspaceTree } from "@/domain/books/tree";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import { createCatalogProjectSummary } from "@/domain/workspace/project-summaries";
import type { WorkspaceSession } from "@/domain/workspace/session";
import { memoryPlatform } from "@/platform/memory/platform";
import type { Platform } from "@/platform/platform";
import { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import { faultyFiles } from "../../../tests/support/disk/faults";
import { required } from "../../../tests/support/required";
import { storageOn, textsIn } from "../../../tests/support/storage/files";
import { smallBook } from "../../../tests/support/works/small-book";
import { type ActiveSelection, SessionRepository, selectedSession } from "./session";
import { editableSelections, WorkspaceSessionRecovery } from "./session-recovery";

const NOW = "2026-03-01T00:00:00.000Z";
const BOOKS = ["book_a", "book_b"].map((id) => ({ ...smallBook(), id }));
const TREES = BOOKS.map(projectBookWorkspaceTree);
/**
 * In drawer order across both books, so index 0 is the document that a fallback tries first when
 * no work is preferred.
 */
const SELECTIONS = [...editableSelections(TREES)];
const REGISTRY = {
  catalog: {
    schemaVersion: 1,
    updatedAt: NOW,
    projects: BOOKS.map((book) =>
      createCatalogProjectSummary(book, `catalog-projects/books/${book.id}`),
    ),
    libraryRevision: 0,
    libraryProjects: [],
  },
  longProjects: { schemaVersion: 1, updatedAt: NOW, projects: [] },
} as const;

/**
 * Each call builds a repository with no memory of earlier ones. On the same device, a second one
 * therefore shows what reached storage, not what the first still holds in `unsaved` or
 * `redirected`.
 */
function sessionsOn(device: Platform): SessionRepository {
  const { backend, writer } = storageOn(device);
  const corruptBackup = new CorruptFileBackup({ backend, clock: device.clock });
  return new SessionRepository({ backend, writer, corruptBackup, now: () => NOW });
}

async function newDevice(): Promise<Platform> {
  const device = memoryPlatform();
  await device.claimWorkspace();
  return device;
}

/** Starts with `session` stored; `open` may fail for a document. */
async function start(
  session: Partial<WorkspaceSession>,
  open: (selection: WorkspaceDocumentSelection) => void = () => {},
) {
  const device = await newDevice();
  const sessions = sessionsOn(device);
  await sessions.save({ ...sessions.empty(), ...session });
  const tried: WorkspaceDocumentSelection[] = [];
  const recovery = new WorkspaceSessionRecovery({
    sessions,
    now: () => NOW,
    async loadSelection(selection) {
      // Recorded before `open` can throw, so failed tries are listed too.
      tried.push(selection);
      // A throw here rejects the promise, which `tryLoad` turns into a warning and a counted
      // failure.
      open(selection);
      // The conversation is only passed through, so a placeholder will do.
      const active = { document: { selection, content: "", updatedAt: NOW } } as ActiveSelection;
      return { active, warnings: [] };
    },
  });
  const warnings: string[] = [];
  const stored = (await sessions.load()).session;
  const { active } = await recovery.resolve(stored, REGISTRY, TREES, warnings);
  // Read through a new repository, so `kept` is the session that recovery saved, not the object it
  // returned.
  const { session: kept } = await sessionsOn(device).load();
  return { opened: active?.document.selection, kept, warnings, tried };
}

function selectionAt(n: number): WorkspaceDocumentSelection {
  const selection = SELECTIONS.at(n);
  if (!selection) throw new Error("The books have no such document.");
  return selection;
}

test("a session is written once and read only when it changed", async () => {
  const device = await newDevice();
  const files = faultyFiles(device.files);
  const sessions = sessionsOn({ ...device, files });
  expect(await sessions.load()).toEqual({ session: sessions.empty(), warnings: [] });
  // Counted after the first load, which finds no file and writes an empty session; only the calls
  // of the second load are compared.
  const before = files.calls.length;
  await sessions.load();
  expect(files.calls.slice(before)).toEqual([expect.stringMatching(/^entry /)]);
});

test("a damaged session is kept aside and never stops the start", async () => {
  const device = await newDevice();
  const { backend } = storageOn(device);
  // Still valid JSON: the unknown key alone makes it fail the schema. It is written through the
  // backend because `save` parses its argument and would reject it.
  const damaged = JSON.stringify({ ...sessionsOn(device).empty(), extra: 1 });
  await backend.write("workspace-session.json", damaged);
  const { session, warnings } = await sessionsOn(device).load();
  expect(session.currentProjectId).toBeNull();
  const texts = await textsIn(backend);
  const [backup = ""] = Object.keys(texts).filter((path) => path.includes(".corrupt-"));
  expect(texts[backup]).toBe(damaged);
  expect(warnings).toEqual([`工作区选择状态已损坏并备份：${backup}`]);
});

test("the open document of an old novel is followed to its new place", async () => {
  const device = await newDevice();
  const { backend } = storageOn(device);
  const moved = "catalog-projects/long-books/longbook_a/long/mobile-reference-migration.json";
  const old = {
    projectId: "longbook_a",
    workspaceType: "long",
    documentId: "file_old",
    documentPath: "old.md",
    title: "第一章",
  } as const;
  await sessionsOn(device).save(selectedSession(old, NOW));

  // With an unusable list of moved files, the old selection must survive without a warning.
  await backend.write(moved, "damaged");
  const kept = await sessionsOn(device).load();
  expect(kept).toMatchObject({ session: { currentDocument: old }, warnings: [] });

  const reference = { id: "file_new", path: "long/new.md", updatedAt: NOW };
  const references = { file_old: reference };
  await backend.write(moved, JSON.stringify({ schemaVersion: 1, references }));
  // This load saves the redirected selection. It needs a new repository, since one that has
  // already checked a session returns it without looking at the list again.
  await sessionsOn(device).load();
  // With the list gone, the new place can come only from the stored session.
  await backend.delete(moved);
  expect((await sessionsOn(device).load()).session.currentDocument).toEqual({
    ...old,
    documentId: "file_new",
    documentPath: "long/new.md",
  });
});

test("the document that was open opens again, under its present title", async () => {
  // Not the first document, so a fallback to index 0 could not pass for a proper reopening.
  const last = selectionAt(2);
  const same = await start(selectedSession(last, NOW));
  expect(same).toMatchObject({ opened: last, warnings: [] });
  const retitled = await start(selectedSession({ ...last, title: "旧题" }, NOW));
  expect(retitled).toMatchObject({ opened: last, warnings: [], kept: { currentDocument: last } });
  // The document is known but its conversation is not, so `reconcile` rebuilds the session from
  // the document instead of emptying it.
  const halfOpen = { ...selectedSession(last, NOW), currentConversationProjectId: null };
  expect(await start(halfOpen)).toMatchObject({
    opened: last,
    warnings: ["上次选择的会话状态不完整，已自动修复。"],
    kept: { currentConversationProjectId: last.projectId },
  });
});

test("another document opens when the last one is gone or can't be read", async () => {
  const [first, second] = [selectionAt(0), selectionAt(1)];
  // An unregistered work empties the session, so nothing is left to retry and the fallback starts
  // at the top: one warning comes from `reconcile`, the other from `openFirst`.
  const gone = await start(selectedSession({ ...first, projectId: "book_gone" }, NOW));
  expect(gone).toMatchObject({ opened: first, kept: { currentDocument: first } });
  expect(gone.warnings).toEqual([
    "上次选择的作品已不存在或选择状态不完整，将自动恢复。",
    `已自动打开可用作品文档：${first.title}。`,
  ]);

  const firstOfB = required(SELECTIONS.find(({ projectId }) => projectId === "book_b"));
  // The work is registered but its tree lacks this document, so its own documents go first: the
  // first of `book_b` opens, although `book_a` stands above it.
  const closed = await start(selectedSession({ ...firstOfB, documentId: "doc_hidden" }, NOW));
  expect([closed.opened, closed.kept.currentDocument]).toEqual([firstOfB, firstOfB]);

  // The first document fails once and is then skipped by its key, so the second opens. The failure
  // is the first warning, ahead of the one that names the fallback.
  const unreadable = await start(selectedSession(first, NOW), ({ documentId }) => {
    if (documentId === first.documentId) throw new Error("坏了");
  });
  expect(unreadable.opened).toEqual(second);
  expect(unreadable.warnings[0]).toBe(`无法打开作品文档 ${first.title}：坏了`);
});
