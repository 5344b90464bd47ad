/**
 * Renders a draft as a plain-text list for a model: a header with the summed lengths of bodies and
 * character states, then a line for each section. The lengths arrive already counted, so nothing
 * is measured here, and an empty draft gives totals of 0.
 */
export interface DraftDirectorySection {
  readonly id: string;
  readonly title: string;
  readonly wordCountRequirement: string;
  readonly bodyCharacters: number;
  readonly characterStateCharacters: number;
}

/** What a model reads of a short story's or script's draft: its sections and their lengths. */
export function renderBookDraftDirectory(
  draftTitle: string,
  sections: readonly DraftDirectorySection[],
): string {
  const total = (count: "bodyCharacters" | "characterStateCharacters") =>
    sections.reduce((sum, section) => sum + section[count], 0);
  return [
    `【${draftTitle}】`,
    "kind: draft",
    "id: draft",
    `正文总字数：${total("bodyCharacters")} 字`,
    `人物状态总字数：${total("characterStateCharacters")} 字`,
    "",
    ...sections.map(sectionLine),
  ].join("\n");
}

function sectionLine(section: DraftDirectorySection, position: number): string {
  // An empty requirement is shown as 未设置, so the model doesn't meet a bare equals sign.
  const facts = [
    `id=${section.id}`,
    `字数要求=${section.wordCountRequirement || "未设置"}`,
    `正文字数=${section.bodyCharacters}`,
    `人物状态字数=${section.characterStateCharacters}`,
  ];
  return `${position + 1}. ${section.title}（${facts.join("；")}）`;
}
