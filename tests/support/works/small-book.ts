/*
 * Assembles a complete short book manifest from three local builders and passes it through the
 * manifest schema. Stages and documents are tied together only by a shared short name, from which
 * both sides derive the same document id. Nothing depends on the clock or on chance, so each call
 * yields equal data.
 */
import { type BookProjectManifest, bookProjectManifestSchema } from "@/domain/books/manifest";
import { parse } from "@/domain/core/schema";

const WRITTEN_AT = "2026-01-01T00:00:00.000Z";

/**
 * A small short story: one text for the characters, the plot stages "剧情设计" and "导语设计" (switched on)
 * and "大纲" (switched off), and a draft of two sections.
 */
export function smallBook(): BookProjectManifest {
  // The name gives both id and path: "plot" becomes doc_plot at stages/plot.md.
  const document = (name: string, title: string) => ({
    id: `doc_${name}`,
    title,
    path: `stages/${name}.md`,
    createdAt: WRITTEN_AT,
    updatedAt: WRITTEN_AT,
  });
  // The documentId is only a reference, so each stage needs a document of the same name in the
  // documents list below.
  const stage = (order: number, name: string, title: string, enabled: boolean) => ({
    id: `stage_${name}`,
    title,
    description: "",
    enabled,
    order,
    documentId: `doc_${name}`,
  });
  // A section holds its two documents inline, so they are absent from the documents list. Section
  // 1 owns doc_body-1 and doc_state-1.
  const section = (order: number) => ({
    id: `section_${order}`,
    title: `第 ${order} 节`,
    order,
    wordCountRequirement: "",
    body: document(`body-${order}`, `第 ${order} 节`),
    characterState: document(`state-${order}`, `第 ${order} 节 · 人物状态`),
    createdAt: WRITTEN_AT,
    updatedAt: WRITTEN_AT,
  });
  return parse(bookProjectManifestSchema, {
    schemaVersion: 1,
    revision: 7,
    kind: "quillmere.book",
    id: "book_small",
    title: "雨夜来客",
    bookType: "short",
    genre: "悬疑",
    status: "editing",
    createdAt: WRITTEN_AT,
    updatedAt: WRITTEN_AT,
    characterStructure: { format: "text", documentId: "doc_characters" },
    plotStages: [
      stage(5, "outline", "大纲", false), // stored orders may have gaps and any sequence
      stage(1, "plot", "剧情设计", true),
      stage(3, "intro", "导语设计", true),
    ],
    documents: [
      document("characters", "人物设计"),
      document("plot", "剧情设计"),
      document("intro", "导语设计"),
      document("outline", "大纲"),
    ],
    draft: {
      id: "draft",
      title: "正文",
      sections: [section(1), section(2)],
      createdAt: WRITTEN_AT,
      updatedAt: WRITTEN_AT,
    },
  });
}
