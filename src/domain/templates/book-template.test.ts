/*
 * Pins down what the book templates produce for fixed input: ids, paths, folders, file texts, tree
 * and opening document. It covers a new story, a new script, an author's own defaults, refused
 * input and the takeover of a legacy document. A template numbers its ids with one counter shared
 * by all kinds, so the literal ids here also check the order of creation: moving one creation step
 * shifts the ids drawn after it.
 */
import { describe, expect, test } from "vitest";
import { createEmptyConversation } from "@/domain/conversation/conversation";
import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import { createBookCreationDefaults } from "@/domain/preferences/creation-defaults";
import {
  type BookTemplateInput,
  createLegacyShortProjectTemplate,
  createScriptProjectTemplate,
  createShortProjectTemplate,
} from "./book-template";

const NOW = "2026-01-01T08:00:00.000Z";
/**
 * The "book_" prefix makes this id valid for a short story only, so the script test replaces it.
 * The fixed time lets two templates built from this input be compared as equal.
 */
const INPUT = { projectId: "book_p", title: "雨夜", genre: "悬疑", now: NOW };

/** A tree as lines, each with what a tap opens. */
function drawn({ label, badge, document, children }: WorkspaceTreeNode, indent = ""): string[] {
  // A node without a badge or a document leaves a gap here that filter(Boolean) removes, so a
  // plain group prints as its label alone.
  const line = [label, badge, document && `${document.documentId} ${document.documentPath}`];
  return [
    indent + line.filter(Boolean).join(" | "),
    ...children.flatMap((child) => drawn(child, `${indent}  `)),
  ];
}

describe("a new work", () => {
  test("a short story has its ids, files and tree from the order of its parts", () => {
    const template = createShortProjectTemplate(INPUT);
    const { manifest } = template;

    expect(manifest.documents.map(({ id, title, path }) => [id, title, path])).toEqual([
      ["doc_book_p_1", "人物设计", "stages/character-design.md"],
      ["doc_book_p_2", "世界观", "stages/worldbuilding.md"],
      ["doc_book_p_3", "剧情设计", "stages/plot-design.md"],
      ["doc_book_p_4", "导语设计", "stages/intro-design.md"],
      ["doc_book_p_5", "剧情细化", "stages/plot-refine.md"],
      ["doc_book_p_6", "叙事视角", "stages/narrative-perspective.md"],
      ["doc_book_p_7", "大纲", "stages/outline.md"],
    ]);
    // The stages get their ids in a second pass, after all seven documents, hence 8, 9 and then a
    // to d. Only 9, a and b are enabled, which is why the tree below shows just their documents 3,
    // 4 and 5 under the plot.
    expect(manifest.plotStages.map(({ id, enabled }) => [id, enabled])).toEqual([
      ["stage_book_p_8", false],
      ["stage_book_p_9", true],
      ["stage_book_p_a", true],
      ["stage_book_p_b", true],
      ["stage_book_p_c", false],
      ["stage_book_p_d", false],
    ]);
    const sections = manifest.draft.sections.map((section) => [
      section.id,
      section.body.id,
      section.characterState.id,
      section.characterState.path,
    ]);
    // A section draws ids for its body, its character state and then itself, so the first takes e,
    // f and g and the second h, i and j.
    expect(sections).toEqual([
      ["section_book_p_g", "doc_book_p_e", "doc_book_p_f", "stages/draft/intro.state.md"],
      ["section_book_p_j", "doc_book_p_h", "doc_book_p_i", "stages/draft/section-1.state.md"],
    ]);
    expect(drawn(template.tree)).toEqual([
      "雨夜 | 短篇",
      "  人物 | doc_book_p_1 stages/character-design.md",
      "  剧情",
      "    剧情设计 | doc_book_p_3 stages/plot-design.md",
      "    导语设计 | doc_book_p_4 stages/intro-design.md",
      "    剧情细化 | doc_book_p_5 stages/plot-refine.md",
      "  正文",
      "    导语 | doc_book_p_e stages/draft/intro.body.md",
      "    第一节 | doc_book_p_h stages/draft/section-1.body.md",
    ]);

    expect(template.directories).toEqual(["transactions", "stages", "stages/draft"]);
    // Disabled stages have files too, though the tree leaves them out. Sorting keeps the check
    // independent of the order in which the map was filled.
    expect([...template.files.keys()].sort()).toEqual([
      "AGENTS.md",
      "conversation.json",
      "quillmere.json",
      "stages/character-design.md",
      "stages/draft/intro.body.md",
      "stages/draft/intro.state.md",
      "stages/draft/section-1.body.md",
      "stages/draft/section-1.state.md",
      "stages/intro-design.md",
      "stages/narrative-perspective.md",
      "stages/outline.md",
      "stages/plot-design.md",
      "stages/plot-refine.md",
      "stages/worldbuilding.md",
    ]);
    expect(template.files.get("AGENTS.md")).toMatch(/^# 短篇上下文\n/);
    expect(template.files.get("quillmere.json")).toBe(`${JSON.stringify(manifest, null, 2)}\n`);
    expect(template.initialDocument.documentId).toBe("doc_book_p_e");
    // A second call with the same input must give the same ids, so nothing may depend on chance,
    // the clock or a counter kept between calls.
    expect(createShortProjectTemplate(INPUT)).toEqual(template);
  });

  test("a script begins with one episode", () => {
    const { manifest, initialDocument, files, tree } = createScriptProjectTemplate({
      ...INPUT,
      projectId: "script_p",
    });
    expect(manifest.draft.sections).toHaveLength(1);
    // One character document, six stage documents and six stages use up 1 to d. The episode then
    // takes e and f for its documents and g for itself.
    expect(manifest.draft.sections[0]?.id).toBe("section_script_p_g");
    expect(initialDocument).toEqual({
      projectId: "script_p",
      workspaceType: "script",
      documentId: "doc_script_p_e",
      documentPath: "stages/draft/episode-1.body.md",
      title: "第一集",
    });
    expect(files.get("AGENTS.md")).toMatch(/^# 剧本上下文\n/);
    expect(drawn(tree).slice(-2)).toEqual([
      "  剧集",
      "    第一集 | doc_script_p_e stages/draft/episode-1.body.md",
    ]);
  });

  test("the author's own defaults shape the characters and the plot", () => {
    const items = [{ key: "hero", title: "林雨" }];
    const withCharacters = (characterStructure: {
      format: "text" | "list";
      items: typeof items;
    }) => {
      // The key "own" belongs to no built-in stage, so the template has to generate a file name
      // for it.
      const bookDefaults: BookTemplateInput["bookDefaults"] = {
        plotStages: [{ key: "own", title: "反转", description: "", enabled: true }],
        characterStructure,
      };
      return createShortProjectTemplate({ ...INPUT, bookDefaults });
    };

    const listed = withCharacters({ format: "list", items });
    // The counter runs: overview 1, character 2, its document 3, stage file name 4, stage document
    // 5, and last the stage itself, 6. The slice starts at 1 to skip the line of the work.
    expect(drawn(listed.tree).slice(1, 6)).toEqual([
      "  人物",
      "    概览 | doc_book_p_1 stages/character-design.md",
      "    林雨 | doc_book_p_3 stages/characters/character_book_p_2.md",
      "  剧情",
      "    反转 | doc_book_p_5 stages/stage_book_p_4.md", // a name of its own, not the stage's id
    ]);
    expect(listed.manifest.plotStages[0]?.id).toBe("stage_book_p_6");
    expect(listed.directories).toContain("stages/characters");

    // A list without characters keeps its overview document but gets no folder for character
    // files.
    const empty = withCharacters({ format: "list", items: [] });
    expect(drawn(empty.tree).slice(1, 4)).toEqual([
      "  人物",
      "    概览 | doc_book_p_1 stages/character-design.md",
      "  剧情",
    ]);
    expect(empty.directories).not.toContain("stages/characters");

    // The same items are passed in, but the text format ignores them and keeps a single document.
    const text = withCharacters({ format: "text", items });
    expect(text.manifest.characterStructure).toEqual({
      format: "text",
      documentId: "doc_book_p_1",
    });
  });

  test("an id of another kind of work is refused", () => {
    expect(() => createScriptProjectTemplate(INPUT)).toThrow('Invalid script_ id: "book_p"');
    // The id is valid here, so the refusal comes from the empty list of plot stages.
    const bookDefaults = { ...createBookCreationDefaults(), plotStages: [] };
    expect(() => createShortProjectTemplate({ ...INPUT, bookDefaults })).toThrow(
      "至少保留一个剧情结构项。",
    );
  });
});

test("the document of the first versions becomes the first section of a story", () => {
  const conversation = createEmptyConversation(NOW, "model_1");
  const { manifest, files, initialDocument } = createLegacyShortProjectTemplate({
    conversation,
    document: "# 旧稿\r\n从前……",
    migratedAt: "2026-02-01T08:00:00.000Z",
  });
  // toMatchObject compares only the keys named here; the whole manifest is checked against its
  // file further down.
  expect(manifest).toMatchObject({
    id: "book_legacy",
    title: "旧版文稿",
    migration: { source: "legacy-single-workspace-v1", migratedAt: "2026-02-01T08:00:00.000Z" },
  });
  // The old text goes into the first section with its heading mark and CRLF untouched, while the
  // introduction before it stays empty.
  expect(files.get("stages/draft/intro.body.md")).toBe("");
  expect(files.get("stages/draft/section-1.body.md")).toBe("# 旧稿\r\n从前……");
  expect(files.get("conversation.json")).toBe(`${JSON.stringify(conversation, null, 2)}\n`);
  expect(JSON.parse(files.get("quillmere.json") ?? "")).toEqual(manifest);
  // The work opens on the section that holds the old text, whose body is h, and not on the
  // introduction, whose body is e.
  expect(initialDocument.documentId).toBe("doc_book_legacy_h");
});
