import { parse } from "@/domain/core/schema";
import { serializeJson } from "@/domain/core/text/json-text";
import { assertWorkspaceStableId } from "@/domain/core/workspace-ids";
import { PROJECTS_FOLDER } from "@/domain/core/workspace-records";
import { LONG_AGENTS_MD_PATH } from "@/domain/novels/agents-md";
import { canonicalChapterFiles } from "@/domain/novels/files/canonical-chapter-files";
import {
  LONG_BOOK_LINE_FILE_ID,
  LONG_CHARACTER_OVERVIEW_FILE_ID,
  LONG_CHARACTER_OVERVIEW_PATH,
  LONG_WORKSPACE_INDEX_FILE_ID,
  LONG_WORKSPACE_INDEX_PATH,
  type LongWorkspaceFileReference,
  longStoryPlotBodyFileId,
} from "@/domain/novels/files/long-files";
import {
  canonicalCharacterFiles,
  longBodyDirectory,
  longReference,
} from "@/domain/novels/files/long-layout";
import {
  worldbuildingContent,
  worldbuildingOverview,
} from "@/domain/novels/files/worldbuilding-files";
import { EMPTY_LONG_CONTINUITY_PROJECTION } from "@/domain/novels/ledger/continuity";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import {
  emptyLongResourceBindings,
  type LongProjectManifest,
  LongProjectManifestSchema,
} from "@/domain/novels/long-manifest";
import { DEFAULT_LONG_WRITING_CONTEXT_V1 } from "@/domain/novels/long-writing-context";
import { parseLongWorkspaceIndex } from "@/domain/novels/rules/index-validation";
import { projectLongWorkspaceTree } from "@/domain/novels/tree";
import type { LongWorldbuildingCategory } from "@/domain/novels/worldbuilding";
import {
  createLongCreationDefaults,
  type LongCreationDefaults,
  longCreationDefaultsSchema,
} from "@/domain/preferences/creation-defaults";
import type { LongBookNavigationSummary } from "@/domain/workspace/novel-navigation";
import {
  createLongProjectSummary,
  type LongProjectSummary,
} from "@/domain/workspace/project-summaries";
import {
  emptyConversationFile,
  headingText,
  type ProjectTemplate,
  type ProjectTemplateInput,
  templateIds,
} from "./project-template";

export interface LongTemplateInput extends ProjectTemplateInput {
  readonly longDefaults?: LongCreationDefaults;
}

export interface LongProjectTemplate
  extends ProjectTemplate<LongProjectManifest, LongProjectSummary> {
  readonly workspaceType: "long";
  readonly index: LongWorkspaceIndex;
  readonly navigation: LongBookNavigationSummary;
}

const DIRECTORIES = [
  "transactions",
  "long",
  "long/plot",
  "long/worldbuilding",
  "long/characters",
  "long/story-plots",
  "long/events",
  "long/foreshadows",
  "long/chapters",
  "long/continuity",
  "long/continuity/chapters",
  "long/ledger",
];

/** A new novel: the author's categories and character types, a main character, a first chapter. */
export function createLongProjectTemplate(input: LongTemplateInput): LongProjectTemplate {
  const projectId = assertWorkspaceStableId(input.projectId, "longbook");
  const index = firstIndex(input);
  const manifest = firstManifest(input);
  const [firstChapter] = index.chapters;
  if (!firstChapter) throw new Error("Long project requires a first chapter.");

  const rootPath = `${PROJECTS_FOLDER.long}/${projectId}`;
  const summary = createLongProjectSummary(manifest, index, rootPath);
  return {
    projectId,
    workspaceType: "long",
    rootPath,
    directories: [...DIRECTORIES, ...ownDirectories(index)],
    files: new Map([
      ...firstTexts(index),
      ["quillmere.json", serializeJson(manifest)],
      [LONG_WORKSPACE_INDEX_PATH, serializeJson(index)],
      [LONG_AGENTS_MD_PATH, DEFAULT_LONG_WRITING_CONTEXT_V1],
      ["conversation.json", emptyConversationFile(input)],
    ]),
    manifest,
    index,
    navigation: summary.navigation,
    summary,
    initialDocument: {
      projectId,
      workspaceType: "long",
      documentId: firstChapter.body.id,
      documentPath: firstChapter.body.path,
      title: FIRST_CHAPTER,
    },
    tree: projectLongWorkspaceTree(manifest, index),
  };
}

const MAIN_CHARACTER = "主角";
const FIRST_ARC = "剧情点一";
const FIRST_CHAPTER = "第一章";

function firstIndex(input: LongTemplateInput): LongWorkspaceIndex {
  const { projectId, now } = input;
  const defaults = parse(
    longCreationDefaultsSchema,
    input.longDefaults ?? createLongCreationDefaults(),
  );

  // The ids are numbered in the order in which they are created.
  const nextId = templateIds(input);
  const worldbuilding = defaults.worldbuilding.map(({ title, format }, place) =>
    firstCategory({ id: nextId("world"), title, order: place + 1 }, format, now),
  );
  const characterTypes = defaults.characterTypes.map(({ title, builtinId }, place) => ({
    id: builtinId ?? nextId("chartype"),
    title,
    order: place + 1,
  }));
  const characterId = nextId("character");
  const volumeId = nextId("volume");
  const arcId = nextId("arc");
  const storyPlotId = nextId("storyplot");
  const chapterId = nextId("chapter");

  const mainType = characterTypes.find(({ id }) => id === "protagonist") ?? characterTypes[0];
  if (!mainType) throw new Error("Long project requires a main character type.");
  return parseLongWorkspaceIndex({
    schemaVersion: 1,
    bookId: projectId,
    updatedAt: now,
    featureSettings: defaults.featureSettings,
    bookLine: longReference(LONG_BOOK_LINE_FILE_ID, "long/plot/book-line.md", now),
    worldbuilding,
    characterOverview: longReference(
      LONG_CHARACTER_OVERVIEW_FILE_ID,
      LONG_CHARACTER_OVERVIEW_PATH,
      now,
    ),
    characterTypes,
    characters: [
      { id: characterId, name: MAIN_CHARACTER, group: mainType.id, order: 1, aliases: [] },
    ],
    characterFiles: [canonicalCharacterFiles(characterId, now)],
    plot: {
      volumes: [{ id: volumeId, title: "第一卷", order: 1, summary: "" }],
      arcs: [{ id: arcId, volumeId, title: FIRST_ARC, order: 1, summary: "", outline: "" }],
      storyPlots: [
        {
          id: storyPlotId,
          arcId,
          title: FIRST_ARC,
          order: 1,
          file: longReference(
            longStoryPlotBodyFileId(storyPlotId),
            `${longBodyDirectory("story-plots", storyPlotId)}/body.md`,
            now,
          ),
        },
      ],
      chapterCards: [
        {
          id: chapterId,
          volumeId,
          primaryArcId: arcId,
          title: FIRST_CHAPTER,
          narrativeOrder: 1,
        },
      ],
      storyEvents: [],
      eventConnections: [],
      narrativePlacements: [],
      foreshadowing: [],
    },
    chapters: [canonicalChapterFiles(chapterId, now)],
    ledger: {
      committedThroughChapterId: null,
      commits: [],
      projection: EMPTY_LONG_CONTINUITY_PROJECTION,
    },
  });
}

function firstCategory(
  entry: Pick<LongWorldbuildingCategory, "id" | "title" | "order">,
  format: LongWorldbuildingCategory["format"],
  now: string,
): LongWorldbuildingCategory {
  if (format === "text") {
    const file = worldbuildingContent(entry.id, now);
    return { ...entry, format, contentAuthority: "markdown", file };
  }
  const overview = worldbuildingOverview(entry.id, now);
  return { ...entry, format, contentAuthority: "files", overview, items: [] };
}

function firstManifest({ projectId, title, genre, now }: LongTemplateInput): LongProjectManifest {
  return parse(LongProjectManifestSchema, {
    schemaVersion: 1,
    kind: "quillmere.long-book",
    id: projectId,
    title,
    bookType: "long",
    genre,
    status: "editing",
    ...emptyLongResourceBindings(),
    createdAt: now,
    updatedAt: now,
    workspaceIndexFile: longReference(LONG_WORKSPACE_INDEX_FILE_ID, LONG_WORKSPACE_INDEX_PATH, now),
  });
}

/** The text of every document: a heading to write under, or nothing. */
function firstTexts(index: LongWorkspaceIndex): ReadonlyMap<string, string> {
  const texts = new Map<string, string>();
  const write = (file: LongWorkspaceFileReference | undefined, heading?: string) => {
    if (file) texts.set(file.path, heading === undefined ? "" : headingText(heading));
  };
  write(index.bookLine, "全书故事线");
  for (const category of index.worldbuilding) {
    write(category.format === "text" ? category.file : category.overview, category.title);
  }
  write(index.characterOverview, "人物概览");
  for (const { coreProfile, relationships } of index.characterFiles) {
    write(coreProfile, `${MAIN_CHARACTER}核心档案`);
    write(relationships, `${MAIN_CHARACTER}人物关系`);
  }
  for (const { file, title } of index.plot.storyPlots) write(file, title);
  for (const chapter of index.chapters) {
    write(chapter.card, `${FIRST_CHAPTER}章卡`);
    write(chapter.body, FIRST_CHAPTER);
    write(chapter.characterState);
    write(chapter.handoff);
    write(chapter.foreshadowingChanges);
  }
  return texts;
}

/** The folders of categories, characters and story plots, which are there from the start. */
function ownDirectories({ worldbuilding, characterFiles, plot }: LongWorkspaceIndex): string[] {
  const files = [
    ...characterFiles.map(({ coreProfile }) => coreProfile),
    ...plot.storyPlots.map(({ file }) => file),
  ];
  return [
    ...worldbuilding.map(({ id }) => `long/worldbuilding/${id}`),
    ...files.map(({ path }) => path.slice(0, path.lastIndexOf("/"))),
  ];
}
