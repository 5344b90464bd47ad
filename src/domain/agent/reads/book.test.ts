/*
 * Checks when a document counts as empty, how a cut read is presented, and from which length a
 * whole draft carries a notice.
 */
import { expect, test } from "vitest";
import { revisionForContent } from "@/domain/agent/revisions";
import type { WritingAgentTarget } from "@/domain/agent/targets";
import { bookDocumentBody, formatBookReadResult } from "./book";
import { formatWholeDraft, LENGTH_NOTICE_PREFIX } from "./whole-draft";

const workspaceType = "short";
const BODY = { workspaceType, kind: "draft_section", id: "section_1", document: "body" } as const;

// Only a heading line followed by exactly one blank line is empty: a single newline or any further
// text makes it content. A character document is returned as it is, heading included.
test.each<[WritingAgentTarget, string, boolean]>([
  [BODY, "# 雨\n\n", true],
  [BODY, "# 雨\n", false],
  [BODY, "# 雨\n\n停", false],
  [{ ...BODY, document: "character_state" }, "# 雨后人物状态\n\n", true],
  [{ workspaceType, kind: "character", id: "character_1" }, "# 雨\n\n", false],
])("%j with %j is empty: %s", (target, content, isEmpty) => {
  expect(bookDocumentBody(target, content)).toBe(isEmpty ? "" : content);
});

test("a read that was cut says so", () => {
  const read = { target: BODY, title: "雨", revision: revisionForContent(""), diagnostics: [] };
  const details = { ...read, schemaVersion: 1, kind: "read", complete: false } as const;
  // The text has three characters but counts as 2 字, because the space is left out.
  expect(formatBookReadResult(BODY, "雨 停", details)).toBe(
    "【雨】\nkind: draft_section\nid: section_1\ndocument: body\n已返回内容字数：2 字（快照已截断，非全文字数）\n正文状态：已有内容\n\n雨 停",
  );
});

test("a whole draft carries a notice from 50,001 characters on", () => {
  const draftOf = (length: number) =>
    formatWholeDraft("正文", "body", [
      { target: BODY, title: "雨", content: "雨 ".repeat(length) },
    ]);
  expect(draftOf(50_000)).not.toContain(LENGTH_NOTICE_PREFIX);
  expect(draftOf(50_001)).toContain(LENGTH_NOTICE_PREFIX);
});
