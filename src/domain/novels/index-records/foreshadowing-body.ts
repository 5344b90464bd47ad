export const LONG_FORESHADOWING_SECTIONS = [
  { field: "coreQuestion", heading: "核心问题" },
  { field: "hiddenTruth", heading: "隐藏真相" },
  { field: "expectedReaderEffect", heading: "预期读者效果" },
] as const;

type SectionField = (typeof LONG_FORESHADOWING_SECTIONS)[number]["field"];
export type LongForeshadowingBody = Readonly<Record<SectionField, string>>;

/** A thread's three texts as the one Markdown document that an agent reads and edits. */
export function formatLongForeshadowingBody(thread: Partial<LongForeshadowingBody>): string {
  return LONG_FORESHADOWING_SECTIONS.map(
    ({ field, heading }) => `## ${heading}\n\n${(thread[field] ?? "").trim()}`,
  ).join("\n\n");
}

/** The text under each of the three headings. A repeated heading restarts its section. */
function parseLongForeshadowingBody(text: string): LongForeshadowingBody {
  const sections = new Map<SectionField, string[]>();
  let lines: string[] = [];
  for (const line of text.split("\n")) {
    const field = sectionStartedBy(line);
    if (field) {
      lines = [];
      sections.set(field, lines);
    } else {
      lines.push(line);
    }
  }
  const textOf = (field: SectionField) => (sections.get(field) ?? []).join("\n").trim();
  return {
    coreQuestion: textOf("coreQuestion"),
    hiddenTruth: textOf("hiddenTruth"),
    expectedReaderEffect: textOf("expectedReaderEffect"),
  };
}

/**
 * What a thread stores of an agent's text. A model may leave out the three headings, so text that
 * stands before the first of them, or has none, begins the core question instead of being dropped.
 */
export function longForeshadowingFields(text: string): LongForeshadowingBody {
  const lines = text.split("\n");
  const firstHeading = lines.findIndex(sectionStartedBy);
  const lead = (firstHeading < 0 ? lines : lines.slice(0, firstHeading)).join("\n").trim();
  const body = parseLongForeshadowingBody(text);
  return { ...body, coreQuestion: [lead, body.coreQuestion].filter(Boolean).join("\n\n") };
}

function sectionStartedBy(line: string): SectionField | undefined {
  const marker = /^#{1,6}\s/.exec(line)?.[0];
  const title = marker && line.slice(marker.length).trim();
  return LONG_FORESHADOWING_SECTIONS.find(({ heading }) => heading === title)?.field;
}
