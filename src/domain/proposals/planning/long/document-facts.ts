/*
 * Brings the index in line with a batch of document writes. A first pass resolves each write to
 * its file and notes, for chapter bodies, whether the new text has substance; only then are the
 * file times and body statuses set. A write that has no file in the index throws, so no partly
 * updated index is returned.
 */
import { withFileTimes } from "@/domain/novels/changes/document-metadata";
import { changeEach, withValues } from "@/domain/novels/changes/kept-parts";
import type { LongChapterFiles } from "@/domain/novels/chapters";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import type { AgentProposalDocumentWrite } from "@/domain/proposals/changes";
import { resolveLongTargetFileReference } from "./locations";

/** The index after these writes: the times of their files, and which chapters now have a text. */
export function applyLongDocumentWriteFacts(
  index: LongWorkspaceIndex,
  writes: readonly Pick<AgentProposalDocumentWrite, "target" | "finalContent">[],
  time: string,
): LongWorkspaceIndex {
  const writtenFileIds = new Set<string>();
  // Keyed by chapter, so the last body write in the batch decides.
  const bodyStatuses = new Map<string, LongChapterFiles["bodyStatus"]>();
  for (const { target, finalContent } of writes) {
    if (target.workspaceType !== "long") {
      throw new Error("长篇批次不能包含其他作品类型的正文写入。");
    }
    const file = resolveLongTargetFileReference(index, target);
    if (!file) throw new Error("纯结构目标不能形成长篇正文写入。");
    writtenFileIds.add(file.reference.id);
    if (target.kind === "chapter" && target.document === "body") {
      bodyStatuses.set(target.id, hasSubstantiveMarkdownBody(finalContent) ? "written" : "empty");
    }
  }

  const stamped = withFileTimes(index, writtenFileIds, time);
  const chapters = changeEach(stamped.chapters, (chapter) => {
    const bodyStatus = bodyStatuses.get(chapter.chapterCardId);
    // Chapters without a body write keep their status.
    return bodyStatus ? withValues(chapter, { bodyStatus }) : chapter;
  });
  return withValues(stamped, { chapters });
}

/** Whether a text holds more than front matter, headings, rules, comments and Markdown signs. */
export function hasSubstantiveMarkdownBody(text: string): boolean {
  const lines = text.split(/\r?\n/);
  // The search for the closing mark starts at index 2. For `---`, `title: x`, `---`, `Text` it
  // finds 2, and only `Text` is examined. Unclosed front matter gives -1, so the slice starts at 0
  // and every line is examined.
  const frontMatterEnd = lines[0] === "---" ? lines.indexOf("---", 2) : -1;
  return lines.slice(frontMatterEnd + 1).some((line) => isSubstantive(line.trim()));
}

const HEADING = /^#{1,6}(?:\s|$)/;
// A thematic break consists of such signs only.
const NO_MARKDOWN_SIGN = /[^\s`*_>#~![\](){}-]/;

/**
 * One sign outside the Markdown set is enough: `- a` counts, `- **` doesn't. `#tag` counts too,
 * because a heading needs a space or the line's end after its signs.
 */
function isSubstantive(line: string): boolean {
  const isComment = line.startsWith("<!--") && line.endsWith("-->");
  return !HEADING.test(line) && !isComment && NO_MARKDOWN_SIGN.test(line);
}
