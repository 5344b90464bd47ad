/*
 * Writes a small novel in one of two older index formats, as a map from path to text. The local
 * file function is passed to the helpers; calling it both stores a text and returns the reference
 * to it, so building the index also fills the map. The index, manifest, instructions and
 * conversation are added last. The version decides how commits look and whether the plot has
 * events, placements and foreshadowing at all.
 */
import { createEmptyConversation } from "@/domain/conversation/conversation";

export const OLD_NOVEL_ID = "longbook_old";
const TIME = "2025-03-01T00:00:00.000Z";
/**
 * A day after TIME, so the index is newer than its files and the manifest.
 */
const LATER = "2025-03-02T00:00:00.000Z";

/**
 * The limits come from BEATS, which is cut to the number of chapters: with three, the third beat
 * would name event_4, and with four, the fourth would name chapter_5. A novel of one chapter also
 * needs its own recorded list, because the default names chapters 2 and 4.
 */
interface OldNovelSize {
  /** One, or at least five. */
  readonly chapters?: number;
  /** Lists of chapters that were recorded together; version 1 recorded each one alone. */
  readonly recorded?: readonly (readonly number[])[];
}

/** Gives a text of its own to a file, at a place of no pattern. */
type MakeFile = (name: string, extension?: string) => { id: string; path: string };

/** Beat 3 has no chapter. Beat 4 is planned for another chapter than the one that tells its event. */
const BEATS = [
  { kind: "plant", eventId: null, chapterCardId: "chapter_1", verifiedWith: 1 },
  { kind: "reinforce", eventId: null, chapterCardId: "chapter_2", verifiedWith: null },
  { kind: "misdirect", eventId: "event_4", chapterCardId: null, verifiedWith: 4 },
  { kind: "payoff", eventId: "event_1", chapterCardId: "chapter_5", verifiedWith: 2 },
];

/**
 * The files of a novel as the phone's earlier formats had them: the first three chapters in one
 * volume, the others in the next, all orders with gaps. In version 2, chapter n tells event n; those
 * with odd numbers have landed.
 */
export function oldNovel(
  version: 1 | 2,
  { chapters = 5, recorded = [[1, 2], [4]] }: OldNovelSize = {},
): Map<string, string> {
  const texts = new Map<string, string>();
  // Each name must be used once per extension, or the later text replaces the earlier one and two
  // references share a file.
  const file: MakeFile = (name, extension = "md") => {
    const path = `long/${extension === "md" ? "旧" : "ledger"}/${name}.${extension}`;
    // The byte order mark, the CRLF and a character of two UTF-16 units make it visible when a
    // reader strips, normalizes or splits text on the way.
    texts.set(path, `\uFEFF${name}：灯灭了。\r\n🐉`);
    // The object also carries updatedAt, which MakeFile does not declare but which reaches the
    // stored JSON.
    return { id: `file_${name}`, path, updatedAt: TIME };
  };
  const numbers = Array.from({ length: chapters }, (_, i) => i + 1);
  // The default [[1, 2], [4]] becomes three commits in version 1, for chapters 1, 2 and 4. Version
  // 2 keeps two, and chapters 1 and 2 both point to commit_1.
  const batches = version === 1 ? recorded.flat().map((chapter) => [chapter]) : recorded;
  const commitOf = new Map(
    batches.flatMap((batch, i) => batch.map((chapter) => [chapter, `commit_${i + 1}`])),
  );

  // Array order is not reading order here: volume_2 stands before volume_1, though its order is 5
  // against 3. For version 1 the spread of false adds nothing to the plot. Commits get their
  // numbers before the list is reversed, so each sequence still fits its batch.
  const index = {
    schemaVersion: version,
    bookId: OLD_NOVEL_ID,
    updatedAt: LATER,
    ...world(file),
    plot: {
      volumes: [
        { id: "volume_2", title: "卷二", order: 5, summary: "" },
        { id: "volume_1", title: "卷一", order: 3, summary: "" },
      ],
      arcs: [1, 2].map((n) => ({
        ...{ id: `arc_${n}`, volumeId: `volume_${n}`, title: `剧情${n}`, order: 6 },
        ...{ summary: "", outline: "" },
      })),
      storyPlots: [
        { id: "storyplot_1", arcId: "arc_1", title: "城门", order: 2, file: file("gate") },
      ],
      chapterCards: numbers.map((n) => ({
        id: `chapter_${n}`,
        volumeId: n <= 3 ? "volume_1" : "volume_2",
        primaryArcId: n <= 3 ? "arc_1" : null,
        title: `第${n}章`,
        narrativeOrder: n * 10,
      })),
      ...(version === 2 && story(numbers, file)),
    },
    chapters: numbers.map((n) => ({
      chapterCardId: `chapter_${n}`,
      body: file(`body-${n}`),
      card: file(`card-${n}`),
      characterState: file(`state-${n}`),
      handoff: file(`handoff-${n}`),
      foreshadowingChanges: file(`changes-${n}`),
      worldReveals: file(`reveals-${n}`),
      characterContinuity: [
        { characterId: "character_1", currentState: file(`now-${n}`), history: file(`then-${n}`) },
      ],
      bodyStatus: "written",
      commitId: commitOf.get(n) ?? null,
    })),
    ledger: {
      committedThroughChapterId: batches.length === 0 ? null : `chapter_${batches.at(-1)?.at(-1)}`,
      // The latest first: nothing kept them in sequence.
      commits: batches.map((batch, i) => commit(version, i + 1, batch, file)).reverse(),
      projection: { factCount: 0, knowledgeCount: 0, openLoopCount: 0, latestHandoff: null },
    },
  };
  // The path of workspaceIndexFile has to equal the key under which the index is stored below.
  const manifest = {
    schemaVersion: 1,
    kind: "quillmere.long-book",
    id: OLD_NOVEL_ID,
    title: "守灯人",
    bookType: "long",
    genre: "奇幻",
    status: "editing",
    createdAt: TIME,
    updatedAt: TIME,
    workspaceIndexFile: { id: "file_index", path: "long/index.json", updatedAt: TIME },
  };
  texts.set("AGENTS.md", "少用形容词。");
  // JSON.parse rejects a leading byte order mark, so a reader has to strip it first. The manifest
  // and the conversation are stored without one.
  texts.set("long/index.json", `\uFEFF${JSON.stringify(index)}`);
  texts.set("quillmere.json", JSON.stringify(manifest));
  texts.set("conversation.json", JSON.stringify(createEmptyConversation(TIME)));
  return texts;
}

/**
 * Shows both shapes of a category: a text with one file, and a list with an overview and a file
 * for each item. The character's group is the id of a character type, not a fixed word.
 */
function world(file: MakeFile) {
  return {
    featureSettings: {
      worldbuildingItemLayout: "left-tree",
      characterAndContinuityItemLayout: "top-tabs",
      plotItemLayout: "right-list",
    },
    bookLine: file("line"),
    worldbuilding: [
      {
        ...{ id: "world_1", title: "势力", order: 4, format: "text" },
        ...{ contentAuthority: "markdown", file: file("factions") },
      },
      {
        ...{ id: "world_2", title: "地理", order: 2, format: "list" },
        ...{ contentAuthority: "files", overview: file("places") },
        items: [{ id: "worlditem_1", title: "北境", order: 3, file: file("north") }],
      },
    ],
    characterOverview: file("cast"),
    characterTypes: [{ id: "chartype_1", title: "主角", order: 2 }],
    characters: [
      { id: "character_1", name: "沈青", group: "chartype_1", order: 8, aliases: ["阿青"] },
    ],
    characterFiles: [
      { characterId: "character_1", coreProfile: file("shen"), relationships: file("shen-kin") },
    ],
  };
}

function story(chapters: readonly number[], file: MakeFile) {
  // The one connection needs event_2, so a novel of a single chapter gets none.
  const connection = { id: "connection_1", fromEventId: "event_1", toEventId: "event_2" };
  // Landed depends on odd numbers alone, not on the ledger: by default chapter 2 is recorded but
  // only planned, while 3 and 5 have landed unrecorded. The beats' orders fall 9, 7, 5, 3, so
  // sorting them reverses their ids. The field verifiedWith is taken out of the beats, as only
  // commits use it.
  return {
    events: chapters.map((n) => ({
      id: `event_${n}`,
      storyPlotId: "storyplot_1",
      title: `事件${n}`,
      order: n + 1,
      summary: n === 1 ? "灯灭" : "",
      file: file(`event-${n}`),
    })),
    connections:
      chapters.length === 1 ? [] : [{ ...connection, kind: "contrast", order: 1, summary: "明暗" }],
    placements: chapters.map((n) => ({
      id: `placement_${n}`,
      eventId: `event_${n}`,
      chapterCardId: `chapter_${n}`,
      order: 7,
      purpose: "写灯",
      status: n % 2 === 1 ? "landed" : "planned",
    })),
    foreshadows: [
      { id: "foreshadow_1", title: "灯", order: 1, status: "open", overview: file("lamp") },
    ],
    foreshadowBeats: BEATS.slice(0, chapters.length).map(({ verifiedWith, ...beat }, i) => ({
      ...beat,
      id: `beat_${i + 1}`,
      foreshadowId: "foreshadow_1",
      order: 9 - 2 * i,
      summary: `触点${i + 1}`,
    })),
  };
}

function commit(version: 1 | 2, n: number, chapters: readonly number[], file: MakeFile) {
  const recordFile = file(`record-${n}`, "json");
  const shared = { id: `commit_${n}`, sequence: n, committedAt: TIME, recordFile };
  const chapterCardIds = chapters.map((chapter) => `chapter_${chapter}`);
  // The last chapter of the batch stands for the whole; version 1 names no other.
  const checkpoint = chapterCardIds.at(-1);
  if (version === 1) return { ...shared, chapterCardId: checkpoint };
  // Collects the beats that this batch verified. By default the batch of 1 and 2 has beat_1 and
  // beat_4, the batch of 4 has beat_3, and beat_2 is in neither.
  return {
    ...shared,
    batchId: `batch_${n}`,
    chapterCardIds,
    checkpointChapterId: checkpoint,
    verifiedForeshadowBeatIds: BEATS.flatMap(({ verifiedWith }, i) =>
      verifiedWith !== null && chapters.includes(verifiedWith) ? [`beat_${i + 1}`] : [],
    ),
  };
}
