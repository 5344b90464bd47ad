/*
 * Builds the starting state of a book project in memory: manifest, folders, file texts, tree,
 * summary and opening document. Short stories and scripts share one builder, which checks the id,
 * makes a validated first manifest and derives the rest from it. The templates for found texts and
 * for a legacy document start from a finished short story, change its manifest and layer new
 * entries over its file map, where a later entry replaces an earlier one with the same path. Ids
 * come from counters shared by all kinds, so the order of creation calls shapes the result.
 */
import { newDocument } from "@/domain/books/edits";
import {
  type BookCharacterStructure,
  type BookDraftSection,
  type BookPlotStage,
  type BookProjectManifest,
  bookFileReferences,
  bookProjectManifestSchema,
} from "@/domain/books/manifest";
import { DEFAULT_BOOK_PLOT_STAGES } from "@/domain/books/plot-stage-templates";
import { bookSelection } from "@/domain/books/selections";
import { projectBookWorkspaceTree } from "@/domain/books/tree";
import { defaultBookWritingContext } from "@/domain/books/writing-contexts";
import type { Conversation } from "@/domain/conversation/conversation";
import { parse } from "@/domain/core/schema";
import { serializeJson } from "@/domain/core/text/json-text";
import {
  assertWorkspaceStableId,
  createDeterministicWorkspaceIdFactory,
} from "@/domain/core/workspace-ids";
import type { BookType } from "@/domain/core/workspace-records";
import {
  PROJECT_PREFIX,
  PROJECTS_FOLDER,
  type WorkspaceDocumentReference,
} from "@/domain/core/workspace-records";
import {
  type BookCreationDefaults,
  bookCreationDefaultsSchema,
  createBookCreationDefaults,
} from "@/domain/preferences/creation-defaults";
import {
  type CatalogProjectSummary,
  createCatalogProjectSummary,
} from "@/domain/workspace/project-summaries";
import {
  emptyConversationFile,
  type ProjectTemplate,
  type ProjectTemplateInput,
  templateIds,
} from "./project-template";

/**
 * Without bookDefaults the template falls back to createBookCreationDefaults(); either way the
 * defaults are parsed before use.
 */
export interface BookTemplateInput extends ProjectTemplateInput {
  readonly bookDefaults?: BookCreationDefaults;
}

export interface BookTemplate extends ProjectTemplate<BookProjectManifest, CatalogProjectSummary> {
  readonly workspaceType: BookType;
}

/** A new short story: the author's characters and plot stages, an introduction, a first section. */
export function createShortProjectTemplate(input: BookTemplateInput): BookTemplate {
  return createBookTemplate("short", input);
}

/** A new script: the same with a first episode. */
export function createScriptProjectTemplate(input: BookTemplateInput): BookTemplate {
  return createBookTemplate("script", input);
}

const MANIFEST_FILE = "quillmere.json";
const CONVERSATION_FILE = "conversation.json";

function createBookTemplate(bookType: BookType, input: BookTemplateInput): BookTemplate {
  // The prefix depends on the type of book, so a script refuses "book_p" before anything is built.
  const projectId = assertWorkspaceStableId(input.projectId, PROJECT_PREFIX[bookType]);
  const manifest = firstManifest(bookType, input);
  const [opening] = manifest.draft.sections;
  if (!opening) throw new Error("Book factory requires an initial draft section.");

  const { characterStructure } = manifest;
  // An empty list needs no folder, since only the items of a list have files in it.
  const hasCharacterFolder =
    characterStructure.format === "list" && characterStructure.items.length > 0;
  const rootPath = `${PROJECTS_FOLDER[bookType]}/${projectId}`;
  // Parent folders come before their children in directories, so they can be created in the order
  // given. In the map, the files that the manifest refers to start empty, and the entries after
  // them carry real content.
  return {
    projectId,
    workspaceType: bookType,
    rootPath,
    directories: [
      "transactions",
      "stages",
      "stages/draft",
      ...(hasCharacterFolder ? ["stages/characters"] : []),
    ],
    files: new Map([
      ...bookFileReferences(manifest).map(({ path }) => [path, ""] as const),
      [MANIFEST_FILE, serializeJson(manifest)],
      ["AGENTS.md", defaultBookWritingContext(bookType)],
      [CONVERSATION_FILE, emptyConversationFile(input)],
    ]),
    manifest,
    summary: createCatalogProjectSummary(manifest, rootPath),
    initialDocument: bookSelection(manifest, opening.body),
    tree: projectBookWorkspaceTree(manifest),
  };
}

/** The ids are numbered in the order in which they are created, which must never change. */
function firstManifest(bookType: BookType, input: BookTemplateInput): BookProjectManifest {
  const { projectId, title, genre, now } = input;
  const defaults = parse(
    bookCreationDefaultsSchema,
    input.bookDefaults ?? createBookCreationDefaults(),
  );
  // One counter serves all kinds of id, so a document drawn after character 2 becomes document 3.
  // The characters, the plot and the sections below must keep drawing in this order.
  const nextId = templateIds(input);
  const create: Factory = {
    id: nextId,
    document: (documentTitle, path) => newDocument(nextId("doc"), documentTitle, path, now),
  };
  const characters = firstCharacters(defaults.characterStructure, create);
  const plot = firstPlotStages(defaults.plotStages, create);
  const { title: draftTitle, sections } = FIRST_DRAFT[bookType];

  // Parsing the finished object makes a title, genre or structure that the schema refuses fail
  // here, before any file text is derived from it.
  return parse(bookProjectManifestSchema, {
    schemaVersion: 1,
    revision: 0,
    kind: "quillmere.book",
    id: projectId,
    title,
    bookType,
    genre,
    status: "editing",
    createdAt: now,
    updatedAt: now,
    characterStructure: characters.structure,
    plotStages: plot.stages,
    documents: [...characters.documents, ...plot.documents],
    draft: {
      id: "draft",
      title: draftTitle,
      sections: sections.map((section, place) => firstSection(section, place + 1, create, now)),
      createdAt: now,
      updatedAt: now,
    },
  });
}

/**
 * Both methods draw from the same counter, so each call to either moves the number that the next
 * call gets.
 */
interface Factory {
  id(kind: string): string;
  document(title: string, path: string): WorkspaceDocumentReference;
}

/**
 * The text format yields one document and ignores the items. The list format yields an overview
 * and then, for each item, a character id followed by its document, because the file name contains
 * the character id.
 */
function firstCharacters(
  { format, items }: BookCreationDefaults["characterStructure"],
  create: Factory,
): {
  readonly structure: BookCharacterStructure;
  readonly documents: readonly WorkspaceDocumentReference[];
} {
  const path = "stages/character-design.md";
  if (format === "text") {
    const text = create.document("人物设计", path);
    return { structure: { format, documentId: text.id }, documents: [text] };
  }
  const overview = create.document("概览", path);
  const characters = items.map(({ title }, place) => {
    const id = create.id("character");
    const document = create.document(title, `stages/characters/${id}.md`);
    return { item: { id, title, order: place + 1, documentId: document.id }, document };
  });
  return {
    structure: {
      format,
      overviewDocumentId: overview.id,
      items: characters.map(({ item }) => item),
    },
    documents: [overview, ...characters.map(({ document }) => document)],
  };
}

/**
 * Looked up by key and not by title, so a built-in stage that the author has renamed keeps its
 * file name.
 */
const BUILTIN_STAGE_FILES: ReadonlyMap<string, string> = new Map(
  DEFAULT_BOOK_PLOT_STAGES.map(({ key, filename }) => [key, filename]),
);

function firstPlotStages(
  defaults: BookCreationDefaults["plotStages"],
  create: Factory,
): {
  readonly stages: readonly BookPlotStage[];
  readonly documents: readonly WorkspaceDocumentReference[];
} {
  const planned = defaults.map(({ key, title, description, enabled }) => {
    // The right side of ?? runs only for a key that is not built in, so only such a stage uses up
    // an extra id for its file name. That id is not the id of the stage.
    const file = BUILTIN_STAGE_FILES.get(key) ?? `${create.id("stage")}.md`;
    return { title, description, enabled, document: create.document(title, `stages/${file}`) };
  });
  // A second pass, so all stage documents are numbered before the first stage. Six built-in stages
  // after one character document give documents 2 to 7 and stages 8 to d; merging the passes would
  // renumber them.
  const stages = planned.map(({ title, description, enabled, document }, place) => ({
    id: create.id("stage"),
    title,
    description,
    enabled,
    order: place + 1,
    documentId: document.id,
  }));
  return { stages, documents: planned.map(({ document }) => document) };
}

interface FirstSection {
  readonly title: string;
  readonly file: string;
}

/**
 * The first section listed is the one a new work opens on, so each type needs at least one. The
 * file value is the stem of both the body and the state file.
 */
const FIRST_DRAFT: Readonly<
  Record<BookType, { readonly title: string; readonly sections: readonly FirstSection[] }>
> = {
  short: {
    title: "正文",
    sections: [
      { title: "导语", file: "intro" },
      { title: "第一节", file: "section-1" },
    ],
  },
  script: { title: "剧集", sections: [{ title: "第一集", file: "episode-1" }] },
};

/**
 * Draws three ids in a fixed order: body, character state, section. The order argument counts from
 * 1.
 */
function firstSection(
  { title, file }: FirstSection,
  order: number,
  create: Factory,
  now: string,
): BookDraftSection {
  const body = create.document(title, `stages/draft/${file}.body.md`);
  const characterState = create.document(`${title} · 人物状态`, `stages/draft/${file}.state.md`);
  return {
    id: create.id("section"),
    title,
    order,
    wordCountRequirement: "",
    body,
    characterState,
    createdAt: now,
    updatedAt: now,
  };
}

/** How many sections a book may have. */
const MAX_SECTIONS = 100;

/** A short story that holds texts of which nothing but their order is known. */
export function createFoundTextsTemplate(
  input: BookTemplateInput,
  texts: readonly string[],
): BookTemplate {
  const template = createShortProjectTemplate(input);
  // Spreads the texts so that the limit holds: up to 100 texts get a section each, 101 texts go
  // two to a section and make 51, and 250 go three to a section and make 84. With no texts the
  // division below gives NaN, which Array.from treats as length 0, and the check after it throws.
  const perSection = Math.ceil(texts.length / MAX_SECTIONS);
  // The "_found" suffix keeps these ids apart from those the template has already drawn for its
  // characters and plot, since this counter starts afresh.
  const nextId = createDeterministicWorkspaceIdFactory(`${input.projectId}_found`);
  const create: Factory = {
    id: (kind) => nextId.next(kind),
    document: (title, path) => newDocument(nextId.next("doc"), title, path, input.now),
  };
  const found = Array.from({ length: Math.ceil(texts.length / perSection) }, (_, at) => {
    const text = texts.slice(at * perSection, (at + 1) * perSection).join("\n\n");
    // Leading blanks, control characters and heading marks are skipped first, so the title comes
    // from the first line with real words: "\n# Rain\nIt fell" gives "Rain".
    const [firstLine = ""] = text.replace(/^[\s\p{Cc}#]+/u, "").split("\n", 1);
    // Spreading the string cuts by code points, so the limit of 20 cannot split a surrogate pair.
    // Control characters inside the line, such as the \r of a CRLF, are removed.
    const opening = [...firstLine.replace(/\p{Cc}/gu, "")].slice(0, 20).join("");
    // The number keeps titles distinct when openings match, and trim drops the trailing space when
    // there is no opening.
    const section = { title: `${at + 1} ${opening}`.trim(), file: `found-${at + 1}` };
    return { text, section: firstSection(section, at + 1, create, input.now) };
  });
  const sections = found.map(({ section }) => section);
  const [opening] = sections;
  if (!opening) throw new Error("There are no texts.");
  const manifest = parse(bookProjectManifestSchema, {
    ...template.manifest,
    draft: { ...template.manifest.draft, sections },
  });
  // The order of the entries matters: the manifest's files are first set empty, and the found
  // texts must follow or they would be blanked.
  return {
    ...template,
    manifest,
    files: new Map([
      ...template.files,
      [MANIFEST_FILE, serializeJson(manifest)],
      ...bookFileReferences(manifest).map(({ path }) => [path, ""] as const),
      ...found.map(({ text, section }) => [section.body.path, text] as const),
    ]),
    initialDocument: bookSelection(manifest, opening.body),
    tree: projectBookWorkspaceTree(manifest),
  };
}

export const LEGACY_PROJECT_ID = "book_legacy";

export interface LegacyWorkspaceText {
  readonly projectId?: string;
  readonly document: string;
  readonly conversation: Conversation;
  readonly migratedAt: string;
}

/** The short story that takes over the one document which the first versions kept. */
export function createLegacyShortProjectTemplate({
  projectId = LEGACY_PROJECT_ID,
  document,
  conversation,
  migratedAt,
}: LegacyWorkspaceText): BookTemplate {
  const template = createShortProjectTemplate({
    projectId,
    title: "旧版文稿",
    genre: "其他",
    now: migratedAt,
    selectedModelId: conversation.selectedModelId,
  });
  // Found by path because the introduction, not this section, comes first in the draft.
  const section = template.manifest.draft.sections.find(
    ({ body }) => body.path === "stages/draft/section-1.body.md",
  );
  if (!section) throw new Error("Legacy short project template is missing its first section.");

  const manifest = parse(bookProjectManifestSchema, {
    ...template.manifest,
    migration: { source: "legacy-single-workspace-v1", migratedAt },
  });
  // The three later entries replace the template's manifest, the empty section body and the empty
  // conversation. The document is stored as given, without changing its line endings.
  return {
    ...template,
    manifest,
    files: new Map([
      ...template.files,
      [MANIFEST_FILE, serializeJson(manifest)],
      [section.body.path, document],
      [CONVERSATION_FILE, serializeJson(conversation)],
    ]),
    initialDocument: bookSelection(manifest, section.body),
  };
}
