/*
 * Tests the records that join several parts: an append intent with its conversation, a loaded work
 * with its open documents, and the workspace with its registries and session. Each starts from
 * parts that agree, then one of them is changed and the complete list of issues is compared. The
 * small book and the small novel supply the manifests, so the document ids and paths used here
 * have to exist in them.
 */
import { describe, expect, it } from "vitest";
import { createEmptyConversation } from "@/domain/conversation/conversation";
import { parse } from "@/domain/core/schema";
import { workspaceProjectSnapshotSchema } from "@/domain/standalone/project-snapshots";
import { issuesOf } from "../../../tests/support/issues";
import { smallBook } from "../../../tests/support/works/small-book";
import { smallNovel, WRITTEN_AT } from "../../../tests/support/works/small-novel";
import { smallNovelManifest } from "../../../tests/support/works/small-novel-manifest";
import { workspaceAppendIntentSchema } from "./append-intent";
import {
  createCatalogProjectSummary,
  createLongProjectSummary,
  toWorkspaceProjectSummary,
} from "./project-summaries";
import { workspaceCatalogSnapshotSchema } from "./snapshots";

const conversation = createEmptyConversation(WRITTEN_AT);

describe("a reply on its way into a document", () => {
  const reply = {
    id: "run-1:assistant",
    role: "assistant",
    content: "雨停了。",
    status: "complete",
    createdAt: WRITTEN_AT,
    appendedAt: WRITTEN_AT,
  };
  // The intent names the reply by its id and carries the conversation that contains it. The cases
  // below break either side of that link.
  const intent = {
    schemaVersion: 1,
    operationId: "operation_1",
    projectId: "book_small",
    workspaceType: "short",
    documentId: "doc_body-1",
    documentPath: "stages/body-1.md",
    messageId: reply.id,
    documentContent: "雨停了。",
    conversation: { ...conversation, messages: [reply] },
    createdAt: WRITTEN_AT,
  };

  it("is carried out whatever version its conversation was written in", () => {
    // A conversation of version 1, which parsing has to bring up to version 4 without losing the
    // reply.
    const old = { schemaVersion: 1, messages: [reply], updatedAt: WRITTEN_AT };
    const { conversation: current } = parse(workspaceAppendIntentSchema, {
      ...intent,
      conversation: old,
    });
    expect(current.schemaVersion).toBe(4);
    expect(current.messages).toMatchObject([reply]);
    // Accepting old versions does not mean accepting everything: an empty object is still refused.
    expect(issuesOf(workspaceAppendIntentSchema, { ...intent, conversation: {} })).not.toEqual([]);
  });

  // One message covers three failures: no message has the id, the message was not appended, or it
  // is not the assistant's.
  const uncommitted = "messageId: Append intent must reference a committed assistant message.";
  const { appendedAt: _, ...unappended } = reply;

  // A type of "long" contradicts two fields at once, because both book_small and doc_body-1 are
  // ids of a short work.
  it.each<[changes: object, issues: readonly string[]]>([
    [
      { workspaceType: "long" },
      [
        "projectId: Append project id must match its workspace type.",
        "documentId: Append document id must match its workspace type.",
      ],
    ],
    [{ messageId: "run-2:assistant" }, [uncommitted]],
    [{ conversation: { ...conversation, messages: [unappended] } }, [uncommitted]],
    [{ conversation: { ...conversation, messages: [{ ...reply, role: "user" }] } }, [uncommitted]],
  ])("is refused if it contradicts itself (%#)", (changes, issues) => {
    expect(issuesOf(workspaceAppendIntentSchema, { ...intent, ...changes })).toEqual(issues);
  });
});

describe("a loaded work", () => {
  const opened = (
    workspaceType: string,
    projectId: string,
    documentId: string,
    documentPath: string,
  ) => ({
    selection: { projectId, workspaceType, documentId, documentPath, title: "正文" },
    content: "",
    updatedAt: WRITTEN_AT,
  });

  it("holds documents of its own alone", () => {
    // The first document matches the manifest. The second pairs the id of body-1 with the path of
    // body-2, and the third has the right id and path but names another project.
    const book = {
      workspaceType: "short",
      manifest: smallBook(),
      conversation,
      documents: [
        opened("short", "book_small", "doc_body-1", "stages/body-1.md"),
        opened("short", "book_small", "doc_body-1", "stages/body-2.md"),
        opened("short", "book_other", "doc_body-1", "stages/body-1.md"),
      ],
    };
    const issue = "Document selection does not belong to the book manifest.";
    expect(issuesOf(workspaceProjectSnapshotSchema, book)).toEqual([
      `documents.1.selection: ${issue}`,
      `documents.2.selection: ${issue}`,
    ]);
    // The documents are removed, so that their selections, which still say "short", add no issues
    // of their own.
    const asScript = { ...book, workspaceType: "script", documents: [] };
    expect(issuesOf(workspaceProjectSnapshotSchema, asScript)).toEqual([
      "workspaceType: Workspace type mismatch.",
    ]);
  });

  it("of a novel may show a view of its structure", () => {
    // Views are accepted by what the index holds: volume_1 is one of its volumes and volume_9 is
    // not, though both paths have the same form.
    const novel = {
      workspaceType: "long",
      manifest: smallNovelManifest(),
      index: smallNovel(),
      conversation,
      documents: [
        opened("long", "longbook_small", "file_view:volume_1", "long/.views/volume_1.md"),
        opened("long", "longbook_small", "file_view:volume_9", "long/.views/volume_9.md"),
      ],
    };
    expect(issuesOf(workspaceProjectSnapshotSchema, novel)).toEqual([
      "documents.1.selection: Document selection does not belong to the long index.",
    ]);
  });
});

it("the workspace lists every registered work once, and opens one of them", () => {
  const book = createCatalogProjectSummary(smallBook(), "catalog-projects/books/book_small");
  const novel = createLongProjectSummary(
    smallNovelManifest(),
    smallNovel(),
    "catalog-projects/long-books/longbook_small",
  );
  // Has no library fields. The catalog registry gets them from its migration, and the registry of
  // novels has none.
  const registry = { schemaVersion: 1, updatedAt: WRITTEN_AT };
  const workspace = (projects: readonly object[], currentProjectId: string | null) => ({
    schemaVersion: 1,
    registry: {
      catalog: { ...registry, projects: [book] },
      longProjects: { ...registry, projects: [novel] },
    },
    projects,
    session: {
      schemaVersion: 1,
      currentProjectId,
      currentDocument: null,
      currentConversationProjectId: null,
      updatedAt: WRITTEN_AT,
    },
  });
  // The novel comes first here, while the check gathers the registered works with the catalog
  // first. The valid case therefore also shows that the order does not matter.
  const listed = [novel, book].map(toWorkspaceProjectSummary);
  const incomplete =
    "projects: Catalog projection must contain every registered project exactly once.";

  expect(issuesOf(workspaceCatalogSnapshotSchema, workspace(listed, null))).toEqual([]);
  // The first list lacks the novel and the second repeats the book, so they hold one and three
  // entries for two registered works. The project book_gone is in neither registry, which is
  // reported separately.
  for (const wrong of [listed.slice(1), [...listed, ...listed.slice(1)]]) {
    expect(issuesOf(workspaceCatalogSnapshotSchema, workspace(wrong, "book_gone"))).toEqual([
      incomplete,
      "session.currentProjectId: Current project is not registered.",
    ]);
  }
});
