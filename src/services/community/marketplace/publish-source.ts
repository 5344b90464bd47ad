/*
 * Builds a publishing draft from one local skill, a whole library or a skill group.
 * `readMarketplacePublishSource` takes a snapshot, lets `readDraft` collect the texts, then takes
 * a second snapshot and refuses if the two differ. Library lookups go through `ownLibrary`, so
 * built-in libraries can't be published. The finished draft must still pass the schema.
 */
import { SKILL_KINDS } from "@/domain/catalog/kinds";
import type { SkillLibraryManifest } from "@/domain/catalog/manifests";
import type { CatalogLibrarySnapshot } from "@/domain/catalog/registrations";
import {
  type MarketplacePublishGroupLibrary,
  type MarketplacePublishInput,
  MarketplacePublishInputSchema,
  type MarketplacePublishSource,
} from "@/domain/community/marketplace/publish-draft";
import { QuillmereError } from "@/domain/core/app-error";
import { safeParse } from "@/domain/core/schema";
import {
  type FileMarketplaceRepository,
  skillsChangedError,
} from "@/storage/libraries/installs/repository";

type Repository = Pick<FileMarketplaceRepository, "snapshot" | "readSkills">;

/** A draft of local skills as they stood at one moment. */
export async function readMarketplacePublishSource(
  repository: Repository,
  selection: MarketplacePublishSource,
): Promise<MarketplacePublishInput> {
  const before = await repository.snapshot();
  const draft = await readDraft(repository, before, selection);
  // The texts are read in separate calls after the first snapshot, so an edit in between could mix
  // old and new content. A change to any library or group counts, even one outside the selection.
  if (skillsText(await repository.snapshot()) !== skillsText(before)) throw skillsChangedError();
  const result = safeParse(MarketplacePublishInputSchema, draft);
  if (!result.success) throw refusal("发布内容为空或超过大小限制，请检查技能库。");
  return result.output;
}

async function readDraft(
  repository: Repository,
  { skills, skillGroups }: CatalogLibrarySnapshot,
  selection: MarketplacePublishSource,
): Promise<MarketplacePublishInput> {
  // Gives undefined for an unknown id and for a built-in library alike; the readers below refuse
  // both with one message.
  const ownLibrary = (id: string) => skills.find((one) => one.id === id && !one.isBuiltin);
  switch (selection.contentType) {
    case "skill":
      return readSkill(repository, ownLibrary(selection.libraryId), selection.entryId);
    case "library":
      return {
        contentType: "library",
        ...(await readLibrary(repository, ownLibrary(selection.libraryId))),
      };
    case "group": {
      const group = skillGroups.find(({ id }) => id === selection.groupId);
      if (!group) throw refusal("所选技能组不存在。");
      const libraries = [];
      // Libraries follow the order of `SKILL_KINDS`, and within a kind the group's own order. A
      // kind without members adds nothing.
      for (const id of SKILL_KINDS.flatMap((kind) => group.members[kind] ?? [])) {
        // Reading one library after another keeps that order. One that is missing or built-in
        // fails the whole group.
        libraries.push(await readLibrary(repository, ownLibrary(id)));
      }
      return { contentType: "group", title: group.title, overview: "", libraries };
    }
  }
}

async function readSkill(
  repository: Repository,
  library: SkillLibraryManifest | undefined,
  entryId: string,
): Promise<MarketplacePublishInput> {
  // With no library the optional chain gives undefined, so this also covers that case, and
  // `library` is known to exist below.
  if (!library?.entries.some(({ id }) => id === entryId)) throw refusal("请选择非内置的本地技能。");
  const [skill] = await repository.readSkills(library.id, [entryId], library.revision);
  // Covers both an empty result from the repository and a text of nothing but white space.
  if (!skill?.content.trim()) throw refusal("技能正文为空，无法发布。");
  // `skill` is spread last, so where both have a field, such as the title, the skill's own wins
  // over the library's.
  return { contentType: "skill", ...libraryFields(library), ...skill };
}

async function readLibrary(
  repository: Repository,
  library: SkillLibraryManifest | undefined,
): Promise<MarketplacePublishGroupLibrary> {
  if (!library) throw refusal("请选择完整的非内置技能库。");
  const entryIds = library.entries.map(({ id }) => id);
  const entries = await repository.readSkills(library.id, entryIds, library.revision);
  // One blank text refuses the whole library. A library without entries passes this test and is
  // left to the schema.
  if (entries.some(({ content }) => !content.trim())) {
    throw refusal("所选技能库包含空正文，请填写后再发布。");
  }
  return { ...libraryFields(library), entries };
}

function libraryFields({ title, overview, skillKind, skillType }: SkillLibraryManifest) {
  return { title, overview, kind: skillKind, libraryType: skillType };
}

/**
 * Comparing JSON text compares by value, since two snapshots may be different objects. Array order
 * counts, so mere reordering is also a change.
 */
function skillsText({ skills, skillGroups }: CatalogLibrarySnapshot): string {
  return JSON.stringify([skills, skillGroups]);
}

function refusal(message: string): QuillmereError {
  return new QuillmereError("configuration", message);
}
