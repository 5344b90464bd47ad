import type { WritingAgentTarget } from "@/domain/agent/targets";
import { countWritingContentCharacters } from "@/domain/agent/tools/content-counts";
import { bookDocumentBody, formatBookDocumentBody, sectionTitleOf } from "./book";

/** In counted characters. A longer draft is still returned whole, with a notice. */
const AGGREGATE_LIMIT = 50_000;

/** How that notice begins. */
export const LENGTH_NOTICE_PREFIX = "长度提示：";

export interface DraftSectionText {
  readonly target: WritingAgentTarget;
  /** The title of the document, as a read of it alone reports it. */
  readonly title: string;
  readonly content: string;
}

/** One document of every section of a draft as one text. The sections come in reading order. */
export function formatWholeDraft(
  draftTitle: string,
  document: "body" | "character_state",
  sections: readonly DraftSectionText[],
): string {
  const total = sections.reduce(
    (sum, { target, content }) =>
      sum + countWritingContentCharacters(bookDocumentBody(target, content)),
    0,
  );
  const notice = `${LENGTH_NOTICE_PREFIX}合计超过 ${AGGREGATE_LIMIT} 字，后续精读或修改时建议按 draft_section 的稳定 id 分步读取；本次仍按明确请求完整返回。`;
  return [
    `【${draftTitle}｜全部${document === "body" ? "正文" : "人物状态"}】`,
    `sections: ${sections.length}`,
    `total_characters: ${total}`,
    `合计字数：${total} 字`,
    ...(total > AGGREGATE_LIMIT ? [notice] : []),
    ...sections.map(({ target, title, content }, position) => {
      const sectionTitle = document === "body" ? title : sectionTitleOf(title);
      const header = `【${position + 1}. ${sectionTitle}｜id=${target.id}｜document=${document}】`;
      return `${header}\n${formatBookDocumentBody(target, content)}`;
    }),
  ].join("\n\n");
}
