import * as v from "valibot";
import { SKILL_KINDS } from "@/domain/catalog/kinds";
import { communityIdSchema } from "@/domain/community/fields";
import { QuillmereError } from "@/domain/core/app-error";
import { textSchema, workspaceTitleSchema } from "@/domain/core/field-schemas";
import { type RecordOf, safeParse } from "@/domain/core/schema";
import { mergeChange } from "@/domain/core/text/merge/change";
import {
  contentRef,
  MARKETPLACE_CONTENT_MAX_CHARACTERS,
  MARKETPLACE_GROUP_MAX_MEMBERS,
  MARKETPLACE_LIBRARY_MAX_SKILLS,
  type MarketplaceContentDetail,
  MarketplaceContentRefSchema,
  MarketplaceLibraryTypeSchema,
  MarketplaceSkillKindSchema,
  MarketplaceSkillStageSchema,
} from "./content";

/** The local content from which a draft is made. */
export type MarketplacePublishSource =
  | { readonly contentType: "skill"; readonly libraryId: string; readonly entryId: string }
  | { readonly contentType: "library"; readonly libraryId: string }
  | { readonly contentType: "group"; readonly groupId: string };

const publishFields = {
  title: workspaceTitleSchema,
  overview: textSchema(0, MARKETPLACE_CONTENT_MAX_CHARACTERS),
};
const skillTextSchema = textSchema(1, MARKETPLACE_CONTENT_MAX_CHARACTERS);

const MarketplacePublishSkillInputSchema = v.strictObject({
  contentType: v.literal("skill"),
  ...publishFields,
  stageId: MarketplaceSkillStageSchema,
  kind: MarketplaceSkillKindSchema,
  libraryType: MarketplaceLibraryTypeSchema,
  content: skillTextSchema,
});

const MarketplacePublishEntrySchema = v.strictObject({
  stageId: MarketplaceSkillStageSchema,
  title: workspaceTitleSchema,
  content: skillTextSchema,
});
export type MarketplacePublishEntry = RecordOf<typeof MarketplacePublishEntrySchema>;

const MarketplacePublishGroupLibrarySchema = v.strictObject({
  ...publishFields,
  kind: MarketplaceSkillKindSchema,
  libraryType: MarketplaceLibraryTypeSchema,
  entries: v.pipe(
    v.array(MarketplacePublishEntrySchema),
    v.minLength(1),
    v.maxLength(MARKETPLACE_LIBRARY_MAX_SKILLS),
  ),
});
export type MarketplacePublishGroupLibrary = RecordOf<typeof MarketplacePublishGroupLibrarySchema>;

const MarketplacePublishLibraryInputSchema = v.strictObject({
  contentType: v.literal("library"),
  ...MarketplacePublishGroupLibrarySchema.entries,
});
export type MarketplacePublishLibraryInput = RecordOf<typeof MarketplacePublishLibraryInputSchema>;

/** A local group is published with its libraries; a published one is edited by its members. */
const MarketplacePublishGroupInputSchema = v.union([
  v.strictObject({
    contentType: v.literal("group"),
    ...publishFields,
    libraries: v.pipe(
      v.array(MarketplacePublishGroupLibrarySchema),
      v.minLength(1),
      v.maxLength(SKILL_KINDS.length),
    ),
  }),
  v.strictObject({
    contentType: v.literal("group"),
    ...publishFields,
    items: v.pipe(
      v.array(MarketplaceContentRefSchema),
      v.minLength(1),
      v.maxLength(MARKETPLACE_GROUP_MAX_MEMBERS),
      v.everyItem(({ contentType }) => contentType !== "group", "技能组成员只能是技能库或单技能。"),
    ),
  }),
]);
export type MarketplacePublishGroupInput = RecordOf<typeof MarketplacePublishGroupInputSchema>;

export const MarketplacePublishInputSchema = v.union([
  MarketplacePublishSkillInputSchema,
  MarketplacePublishLibraryInputSchema,
  MarketplacePublishGroupInputSchema,
]);
export type MarketplacePublishInput = RecordOf<typeof MarketplacePublishInputSchema>;

/** A new version of a publication. */
export const MarketplaceUpdateInputSchema = v.strictObject({
  id: communityIdSchema,
  content: MarketplacePublishInputSchema,
});
export type MarketplaceUpdateInput = RecordOf<typeof MarketplaceUpdateInputSchema>;

/** The draft from which a publication's next version is edited. */
export function publishedContentDraft(detail: MarketplaceContentDetail): MarketplacePublishInput {
  const { title, overview } = detail;
  if (detail.contentType === "group") {
    return { contentType: "group", title, overview, items: detail.items.map(contentRef) };
  }
  const shared = { title, overview, kind: detail.kind, libraryType: detail.libraryType };
  if (detail.contentType === "skill") {
    return { contentType: "skill", ...shared, stageId: detail.stageId, content: detail.content };
  }
  const entries = detail.skills.map(({ stageId, title, content }) => ({ stageId, title, content }));
  return { contentType: "library", ...shared, entries };
}

/** What the author has typed over `read`, carried over to the source as it is `now`. */
export function rebasedDraft(
  draft: MarketplacePublishInput,
  read: MarketplacePublishInput,
  now: MarketplacePublishInput,
): MarketplacePublishInput {
  if (draft === read) return now;
  const title = draft.title === read.title ? now.title : draft.title;
  const overview = draft.overview === read.overview ? now.overview : draft.overview;
  if (now.contentType === "group") return { ...now, title, overview };

  const [before, typed] = [editableTexts(read), editableTexts(draft)];
  const rebasedText = ([key, text]: readonly [string, string]) =>
    mergeChange(before.get(key) ?? text, typed.get(key) ?? text, text).text;
  const texts = [...editableTexts(now)].map(rebasedText);
  if (now.contentType === "skill") {
    return { ...now, title, overview, content: texts[0] ?? now.content };
  }
  const entries = now.entries.map((entry, at) => ({ ...entry, content: texts[at] ?? "" }));
  return { ...now, title, overview, entries };
}

/** In order. Entries are known by their titles, which can't be edited in a draft, but may repeat. */
function editableTexts(draft: MarketplacePublishInput): ReadonlyMap<string, string> {
  if (draft.contentType === "skill") return new Map([["", draft.content]]);
  if (draft.contentType === "group") return new Map();
  const counts = new Map<string, number>();
  return new Map(
    draft.entries.map(({ title, content }) => {
      const count = (counts.get(title) ?? 0) + 1;
      counts.set(title, count);
      return [`${count} ${title}`, content];
    }),
  );
}

/** The draft as it is sent, or a refusal for the author. */
export function validatePublishDraft(draft: MarketplacePublishInput): MarketplacePublishInput {
  const result = safeParse(MarketplacePublishInputSchema, draft);
  if (!result.success) {
    throw new QuillmereError(
      "configuration",
      "请检查标题、技能正文和内容长度；技能库和技能组不能为空。",
      { cause: result.error },
    );
  }
  if (skillsOf(result.output).some(({ content }) => content.trim() === "")) {
    throw new QuillmereError("configuration", "存在空白技能正文，请填写后再提交审核。");
  }
  return result.output;
}

function skillsOf(draft: MarketplacePublishInput): readonly { readonly content: string }[] {
  if (draft.contentType === "skill") return [draft];
  if (draft.contentType === "library") return draft.entries;
  return "libraries" in draft ? draft.libraries.flatMap(({ entries }) => entries) : [];
}
