/*
 * Checks the rules for ids, paths, timestamps, titles and document selections against samples that
 * must pass or fail. The id and path tests filter a list down to the samples judged wrongly and
 * expect an empty array, so a failure prints the offending texts. Schemas run through safeParse
 * where the verdict or the issues count, and through parse where the output value does. The tests
 * share no state and can run in any order.
 */
import { expect, test } from "vitest";
import { joinWorkspacePath } from "@/domain/standalone/workspace-paths";
import { workspaceTimestampSchema, workspaceTitleSchema } from "./field-schemas";
import { parse, safeParse } from "./schema";
import {
  createDeterministicWorkspaceIdFactory,
  createWorkspaceStableId,
  isWorkspaceStableId,
  workspaceStableIdSchema,
} from "./workspace-ids";
import { isSafeWorkspaceRelativePath, workspacePathIsWithin } from "./workspace-paths";
import { projectMatchesWorkspaceType, workspaceDocumentSelectionSchema } from "./workspace-records";

test("ids of this and other editions are told from other texts", () => {
  const stable = ["file_Ab", "file_a.b", "book_a-", "book_a_", "file_view:x", "a-b_c"];
  // A token may end in a hyphen or underscore but not begin with a hyphen, and a dot may stand
  // inside it but not end it.
  const others = ["File_a", "1book_a", "book_-a", "book", "book_a\n", "", "file_Ab."];
  expect(stable.filter((id) => !isWorkspaceStableId(id))).toEqual([]);
  expect(others.filter(isWorkspaceStableId)).toEqual([]);

  // At 161 characters the text has the right shape, so the predicate passes it while the schema
  // refuses it; the two are not interchangeable.
  const long = `${"a".repeat(40)}_${"b".repeat(120)}`;
  expect(isWorkspaceStableId(long)).toBe(true);
  expect(safeParse(workspaceStableIdSchema, long).success).toBe(false);
  expect(() => createWorkspaceStableId("file", "b".repeat(128))).toThrow(
    /^Invalid workspace id token/,
  );
  // The token is fine here, so the error comes from the capital in the prefix and quotes the
  // joined id.
  expect(() => createWorkspaceStableId("File", "a")).toThrow('Invalid File_ id: "File_a"');
});

test("a template's ids are the same each time", () => {
  const ids = createDeterministicWorkspaceIdFactory("s");
  // One counter serves all prefixes and is written in base 36, so the 36th id ends in "10".
  const made = Array.from({ length: 36 }, (_, at) => ids.next(at === 0 ? "file" : "doc"));
  expect([made[0], made[1], made[35]]).toEqual(["file_s_1", "doc_s_2", "doc_s_10"]);
  expect(() => createDeterministicWorkspaceIdFactory("a".repeat(97))).toThrow();
});

test("a path can't leave its project", () => {
  // "ab:c" passes while "c:x" fails, because a single letter before a colon reads as a drive. The
  // longest accepted path has 2048 characters.
  const safe = ["a/b.md", "ab:c", "..a/b", "a b/.c", "第一章.md", "a".repeat(2048)];
  const unsafe = ["", "/a", "a/", "a//b", "./a", "a/./b", "a/../b", "..", "c:x", "C:/x", "a\\b"];
  unsafe.push("a\0", " a", "a\u3000", "a".repeat(2049));
  expect(safe.filter((path) => !isSafeWorkspaceRelativePath(path))).toEqual([]);
  expect(unsafe.filter((path) => isSafeWorkspaceRelativePath(path))).toEqual([]);
  expect(isSafeWorkspaceRelativePath("a/b.txt", { extension: ".md" })).toBe(false);
  expect(() => joinWorkspacePath("a", "", "b")).toThrow('Unsafe workspace-relative path: "a//b"');
  // "ab" shares its first letter with "a" but no folder, so comparing plain string beginnings
  // would be wrong.
  expect(["a", "a/b", "ab"].map((path) => workspacePathIsWithin("a", path))).toEqual([
    true,
    true,
    false,
  ]);
});

test("times are in UTC, titles are trimmed and not blank", () => {
  // Milliseconds are optional, but an offset is refused even though it names a valid instant.
  const accepted = [
    "2026-12-17T16:00:31.123Z",
    "2026-12-17T16:00:31Z",
    "2026-12-17T16:00:31+08:00",
  ];
  expect(accepted.map((time) => safeParse(workspaceTimestampSchema, time).success)).toEqual([
    true,
    true,
    false,
  ]);
  expect(parse(workspaceTitleSchema, "\u3000雨夜 ")).toBe("雨夜");
  expect(safeParse(workspaceTitleSchema, "\u3000").success).toBe(false);
});

test("the open document belongs to its work, and all that does not fit is told at once", () => {
  const selection = {
    projectId: "longbook_a",
    workspaceType: "long",
    documentId: "file_a",
    documentPath: "a.md",
    title: "a",
  };
  expect(parse(workspaceDocumentSelectionSchema, selection)).toEqual(selection);
  // A short work needs a "book" and a "doc" id, so both ids are now wrong and both must be
  // reported.
  const result = safeParse(workspaceDocumentSelectionSchema, {
    ...selection,
    workspaceType: "short",
  });
  expect(result.success ? [] : result.error.issues).toEqual([
    { code: "custom", path: ["projectId"], message: "Project id/type mismatch." },
    { code: "custom", path: ["documentId"], message: "Document id/type mismatch." },
  ]);
});

test("a project belongs to the one kind of work that its id names", () => {
  // "longbook_1" ends in "book_1" and must still not count as a short work.
  const kinds = (id: string) =>
    (["short", "script", "long"] as const).filter((kind) => projectMatchesWorkspaceType(id, kind));
  expect(kinds("longbook_1")).toEqual(["long"]);
  expect(kinds("book_1")).toEqual(["short"]);
  expect(kinds("book_ 1")).toEqual([]);
});
