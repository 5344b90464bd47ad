/*
 * Builds large novels and their chapter texts from arithmetic alone, with no clock or chance, so
 * equal sizes give equal results. In generatedNovel one number ties together a chapter, its event,
 * placement, commit and possible beat, and small helpers work out from that number the volume,
 * arc, cast and commit state. All parts of the index ask the same helpers, which keeps their
 * cross-references in agreement. The chapter text is made separately and needs only the chapter's
 * number and a length.
 */
import { DEFAULT_LONG_CHARACTER_TYPES } from "@/domain/novels/characters";
import {
  canonicalChapterFiles,
  canonicalCharacterContinuity,
} from "@/domain/novels/files/canonical-chapter-files";
import {
  LONG_BOOK_LINE_FILE_ID,
  LONG_CHARACTER_OVERVIEW_FILE_ID,
  LONG_CHARACTER_OVERVIEW_PATH,
  longLedgerCommitFileId,
  longStoryPlotBodyFileId,
  longWorldbuildingFileId,
} from "@/domain/novels/files/long-files";
import {
  canonicalCharacterFiles,
  longBodyDirectory,
  longReference,
  longStorageKey,
  longWorldbuildingContentPath,
} from "@/domain/novels/files/long-layout";
import {
  deriveLongForeshadowingStatusFromCommittedBeats,
  type LongForeshadowingBeat,
} from "@/domain/novels/foreshadowing";
import { EMPTY_LONG_CONTINUITY_PROJECTION } from "@/domain/novels/ledger/continuity";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { DEFAULT_LONG_WORKSPACE_FEATURE_SETTINGS } from "@/domain/novels/worldbuilding";

const TIME = "2026-01-01T08:00:00.000Z";
const ARCS_PER_VOLUME = 3;
/**
 * No offset in BEATS may exceed this. An offset of 21 would give the first thread a beat in
 * chapter 21, where the second thread plants its own, and both would be called beat_21.
 */
const CHAPTERS_PER_THREAD = 20;
/** In which of its chapters a foreshadowing thread is touched, and how. */
const BEATS = [
  [1, "plant"],
  [8, "reinforce"],
  [20, "payoff"],
] as const;

/**
 * Nothing checks the sizes against each other. Keep volumes at 1 or more, and recorded within
 * chapters, as commits are built up to that number whether or not the chapters exist.
 */
interface NovelSize {
  readonly chapters?: number;
  readonly volumes?: number;
  readonly characters?: number;
  /** How many chapters the ledger has recorded, from the first one on; all by default. */
  readonly recorded?: number;
}

/**
 * A whole novel, the same every time: each chapter tells one event, is written, and has a ledger
 * commit of its own as far as the ledger has come. Ids are "chapter_1", "event_1", "commit_1"…
 */
export function generatedNovel({
  chapters = 3000,
  volumes = 30,
  characters = 10,
  recorded = chapters,
}: NovelSize = {}): LongWorkspaceIndex {
  // Rounding up leaves the shortfall to the last volumes. Ten chapters in four volumes fall 3, 3,
  // 3 and 1; five in four fall 2, 2, 1 and 0, so a volume can be empty.
  const perVolume = Math.ceil(chapters / volumes);
  // Turns a chapter's number in the book into its volume, its arc and its place in the volume,
  // counted from 1. By default volumes have 100 chapters: chapter 250 is place 50 of volume_3, and
  // its arc is 2 * 3 + ceil(1.5), or arc_8.
  const placeOf = (chapter: number) => {
    const volume = Math.ceil(chapter / perVolume);
    const place = chapter - (volume - 1) * perVolume;
    const arc = (volume - 1) * ARCS_PER_VOLUME + Math.ceil((place / perVolume) * ARCS_PER_VOLUME);
    return { volumeId: `volume_${volume}`, arcId: `arc_${arc}`, place };
  };
  // Beats, placements and chapters all take their commitId from here, so the three agree on how
  // far the ledger has come.
  const decisionOf = (chapter: number) =>
    chapter <= recorded
      ? ({ status: "committed", commitId: `commit_${chapter}` } as const)
      : ({ status: "written", commitId: null } as const);
  // A character appears in every third chapter: of ten, chapter 1 has 2, 5 and 8. With fewer than
  // three characters some chapters have no cast. Events and continuity files both use this list,
  // so they name the same people.
  const castOf = (chapter: number) =>
    upTo(characters)
      .filter((character) => (chapter + character) % 3 === 0)
      .map((character) => `character_${character}`);

  const threads = upTo(Math.ceil(chapters / CHAPTERS_PER_THREAD)).map((thread) => {
    const first = (thread - 1) * CHAPTERS_PER_THREAD;
    // The last thread may run past the end of the book and then loses its later beats. With 25
    // chapters the second thread starts after 20 and keeps only the plant in chapter 21, since 28
    // and 40 do not exist.
    const touched = BEATS.filter(([chapter]) => first + chapter <= chapters);
    return touched.map(([chapter, type], i): LongForeshadowingBeat => {
      const n = first + chapter;
      return {
        id: `beat_${n}`,
        type,
        order: i + 1,
        volumeId: placeOf(n).volumeId,
        eventId: `event_${n}`,
        placementId: `placement_${n}`,
        chapterCardId: `chapter_${n}`,
        plannedScope: "",
        note: "灯笼又灭了一次，这回有人看见了。",
        ...decisionOf(n),
      };
    });
  });
  // Tells each commit whether its chapter has a beat, without searching all threads again for each
  // of what may be thousands of commits.
  const beatIds = new Set(threads.flat().map(({ id }) => id));

  // Counts of zero work for characters and recorded, because upTo then gives empty lists, and a
  // single chapter has no connections. The status of a thread is derived from its beats, so it
  // follows a lower recorded. The ledger's projection stays the empty one however many commits
  // there are.
  return {
    schemaVersion: 1,
    bookId: "longbook_generated",
    updatedAt: TIME,
    bookLine: longReference(LONG_BOOK_LINE_FILE_ID, "long/plot/book-line.md", TIME),
    featureSettings: DEFAULT_LONG_WORKSPACE_FEATURE_SETTINGS,
    worldbuilding: upTo(5).map((n) => ({
      id: `world_${n}`,
      title: `设定 ${n}`,
      order: n,
      format: "text",
      contentAuthority: "markdown",
      file: longReference(
        longWorldbuildingFileId(`world_${n}`),
        longWorldbuildingContentPath(`world_${n}`),
        TIME,
      ),
    })),
    characterOverview: longReference(
      LONG_CHARACTER_OVERVIEW_FILE_ID,
      LONG_CHARACTER_OVERVIEW_PATH,
      TIME,
    ),
    characterTypes: DEFAULT_LONG_CHARACTER_TYPES,
    characters: upTo(characters).map((n) => ({
      id: `character_${n}`,
      name: `人物 ${n}`,
      group: "protagonist",
      order: n,
      aliases: [],
    })),
    characterFiles: upTo(characters).map((n) => canonicalCharacterFiles(`character_${n}`, TIME)),
    plot: {
      volumes: upTo(volumes).map((n) => ({
        id: `volume_${n}`,
        title: `第 ${n} 卷`,
        order: n,
        summary: "旧城将沉，众人各寻去路。",
      })),
      arcs: upTo(volumes * ARCS_PER_VOLUME).map((n) => ({
        id: `arc_${n}`,
        volumeId: `volume_${Math.ceil(n / ARCS_PER_VOLUME)}`,
        title: `剧情点 ${n}`,
        order: ((n - 1) % ARCS_PER_VOLUME) + 1,
        outline: "从一封无名的信开始，到城门落锁为止。",
      })),
      chapterCards: upTo(chapters).map((n) => ({
        id: `chapter_${n}`,
        volumeId: placeOf(n).volumeId,
        primaryArcId: placeOf(n).arcId,
        title: `第 ${n} 章`,
        narrativeOrder: placeOf(n).place,
      })),
      storyEvents: upTo(chapters).map((n) => ({
        id: `event_${n}`,
        title: `事件 ${n}`,
        summary: "她在渡口等到天亮，来的却是另一个人。",
        timeMode: "sequence",
        timeLabel: `第 ${n} 天`,
        storyOrder: n,
        location: "渡口",
        arcIds: [placeOf(n).arcId],
        characterIds: castOf(n),
      })),
      storyPlots: upTo(volumes * ARCS_PER_VOLUME).map((n) => ({
        id: `storyplot_${n}`,
        arcId: `arc_${n}`,
        title: `故事情节 ${n}`,
        order: 1,
        file: longReference(
          longStoryPlotBodyFileId(`storyplot_${n}`),
          `${longBodyDirectory("story-plots", `storyplot_${n}`)}/body.md`,
          TIME,
        ),
      })),
      eventConnections: upTo(chapters - 1).map((n) => ({
        id: `connection_${n}`,
        sourceEventId: `event_${n}`,
        targetEventId: `event_${n + 1}`,
        type: "before",
        note: "",
      })),
      narrativePlacements: upTo(chapters).map((n) => ({
        id: `placement_${n}`,
        eventId: `event_${n}`,
        chapterCardId: `chapter_${n}`,
        orderInChapter: 1,
        mode: "scene",
        disclosure: "full",
        writingPrompt: "只写她看见的，不写她猜到的。",
        ...decisionOf(n),
      })),
      foreshadowing: threads.map((beats, i) => ({
        id: `foreshadow_${i + 1}`,
        title: `伏笔 ${i + 1}`,
        coreQuestion: "灯笼为什么总在她来时熄灭？",
        truthEventId: null,
        expectedReaderEffect: "先以为是风，后来不敢再这么以为。",
        status: deriveLongForeshadowingStatusFromCommittedBeats(beats),
        beats,
      })),
    },
    chapters: upTo(chapters).map((n) => ({
      ...canonicalChapterFiles(`chapter_${n}`, TIME),
      characterContinuity: castOf(n).map((id) =>
        canonicalCharacterContinuity(`chapter_${n}`, id, TIME),
      ),
      bodyStatus: "written",
      commitId: decisionOf(n).commitId,
    })),
    ledger: {
      committedThroughChapterId: recorded === 0 ? null : `chapter_${recorded}`,
      commits: upTo(recorded).map((n) => ({
        id: `commit_${n}`,
        mode: "text_files_batch",
        sequence: n,
        chapterCardId: `chapter_${n}`,
        chapterCardIds: [`chapter_${n}`],
        checkpointChapterCardId: `chapter_${n}`,
        committedAt: TIME,
        placementIds: [`placement_${n}`],
        foreshadowingBeatIds: beatIds.has(`beat_${n}`) ? [`beat_${n}`] : [],
        recordFile: longReference(
          longLedgerCommitFileId(`commit_${n}`),
          `long/ledger/${longStorageKey(`commit_${n}`)}.json`,
          TIME,
        ),
      })),
      projection: EMPTY_LONG_CONTINUITY_PROJECTION,
    },
  };
}

/**
 * When changing this list, keep its length prime; the strides below depend on it.
 */
const SENTENCES = [
  "雨停的时候，渡口只剩一盏灯还亮着。",
  "她把信折了两折，塞进袖中，没有再看第二遍。",
  "“船不会来了。”老人说，眼睛却望着水面。",
  "风从城墙的缺口灌进来，吹得纸窗哗哗作响。",
  "没有人回答，屋里静得能听见炭火裂开的声音。",
  "他数到第七级台阶，忽然停住了脚。",
  "街角卖糖水的摊子还在，只是换了主人。",
  "“你早就知道？”她问。",
  "他没有否认，只把那枚铜钱推到桌子中央。",
  "远处传来三声钟响，比平日早了整整一刻。",
  "门外的脚印到井边就断了，雪却一直没有停。",
];

/** The Markdown text of a generated chapter, cut to exactly this many characters. */
export function generatedChapterText(chapter: number, length = 3000): string {
  // The heading counts towards the length, and a length shorter than the heading cuts the heading
  // itself.
  let text = `# 第 ${chapter} 章\n\n`;
  for (let at = 1; text.length < length; at += 1) {
    // The list has a prime length, so that every stride meets each sentence once a round.
    const stride = 1 + ((chapter + Math.floor(at / SENTENCES.length)) % (SENTENCES.length - 1));
    // The chapter shifts both the start and the stride, so neighbouring chapters read differently.
    // In chapter 1 the stride is first 2, giving indexes 3, 5, 7 and so on; from the eleventh
    // sentence it is 3.
    text += SENTENCES[(at * stride + chapter) % SENTENCES.length];
    if (at % 5 === 0) text += "\n\n";
  }
  // The loop stops at or beyond the length, so the last sentence may be cut in the middle.
  return text.slice(0, length);
}

/**
 * Counts from 1, as the ids do: 3 gives 1, 2, 3. Zero or a negative count gives an empty list.
 */
function upTo(count: number): number[] {
  return Array.from({ length: count }, (_, i) => i + 1);
}
