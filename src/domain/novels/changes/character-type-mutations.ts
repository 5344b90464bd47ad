/*
 * Creates, renames, moves and deletes the character types of a novel, and hands the characters of
 * a deleted type to another one. `mutateLongCharacterTypes` puts the types in order, works out the
 * new types and then the characters, and returns a copy of the index with both. Position in the
 * list decides a type's final number, because the types are renumbered at the end.
 */
import { QuillmereError } from "@/domain/core/app-error";
import { inOrder, type MoveDirection } from "@/domain/core/lists/in-order";
import type { LongCharacter, LongCharacterType } from "@/domain/novels/characters";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { changeEach, numberEach } from "./kept-parts";
import type { NextLongId } from "./structure-plan";
import { checkedTitle, entryById, moveEntry, type TitledEntryRefusals } from "./titled-entries";

export type LongCharacterTypeMutation =
  | { readonly type: "create-character-type"; readonly title: string }
  | {
      readonly type: "update-character-type";
      readonly characterTypeId: string;
      readonly title: string;
    }
  | {
      readonly type: "move-character-type";
      readonly characterTypeId: string;
      readonly direction: MoveDirection;
    }
  | DeleteCharacterType;

/**
 * The replacement may be left out only when no character belongs to the deleted type.
 */
interface DeleteCharacterType {
  readonly type: "delete-character-type";
  readonly characterTypeId: string;
  /** The type that takes over the characters. */
  readonly replacementTypeId?: string;
}

const REFUSALS: TitledEntryRefusals = {
  title: "人物类型名称不能为空，且最多 256 字。",
  missing: "该人物类型已删除或不存在。",
  boundary: "人物类型已经位于列表边界。",
};

export function mutateLongCharacterTypes(
  index: LongWorkspaceIndex,
  mutation: LongCharacterTypeMutation,
  nextId: NextLongId,
): LongWorkspaceIndex {
  const types = inOrder(index.characterTypes);
  // This runs before the characters are looked at, so deleting an unknown type or the last one is
  // refused for that reason and not for a missing replacement.
  const characterTypes =
    mutation.type === "create-character-type"
      ? [...types, newType(mutation.title, types, nextId)]
      : changeTypes(types, mutation);
  const characters =
    mutation.type === "delete-character-type"
      ? charactersAfterDeletion(index.characters, types, mutation)
      : index.characters;
  // Numbering closes the gap that a deletion leaves: types 1, 3 and 4 become 1, 2 and 3. After a
  // move it gives the types the numbers of their new places.
  return { ...index, characterTypes: numberEach(characterTypes, "order"), characters };
}

function newType(
  title: string,
  types: readonly LongCharacterType[],
  nextId: NextLongId,
): LongCharacterType {
  const checked = checkedTitle(title, types, REFUSALS);
  // The title is checked first, so a refused title uses up no id.
  return { id: nextId("chartype"), title: checked, order: types.length + 1 };
}

function changeTypes(
  types: readonly LongCharacterType[],
  mutation: Exclude<LongCharacterTypeMutation, { type: "create-character-type" }>,
): readonly LongCharacterType[] {
  const type = entryById(types, mutation.characterTypeId, REFUSALS);
  // A renamed type is compared with the others only, so it may keep its own title.
  const others = types.filter((other) => other !== type);
  switch (mutation.type) {
    case "update-character-type": {
      const title = checkedTitle(mutation.title, others, REFUSALS);
      // This relies on `entryById` returning the very entry of `types`. With a copy, `indexOf`
      // would give -1 and `with` would replace the last type.
      return types.with(types.indexOf(type), { ...type, title });
    }
    case "move-character-type":
      return moveEntry(types, type, mutation.direction, REFUSALS);
    case "delete-character-type":
      if (others.length > 0) return others;
      throw new QuillmereError("configuration", "至少需要保留一个人物类型。");
  }
}

/** The characters of a deleted type follow those of the type that takes them over. */
function charactersAfterDeletion(
  characters: readonly LongCharacter[],
  types: readonly LongCharacterType[],
  { characterTypeId, replacementTypeId }: DeleteCharacterType,
): readonly LongCharacter[] {
  const replacement = types.find(({ id }) => id === replacementTypeId);
  const hasCharacters = characters.some(({ group }) => group === characterTypeId);
  // Naming the deleted type as its own replacement is refused even when it has no characters.
  if ((hasCharacters && !replacement) || replacement?.id === characterTypeId) {
    throw new QuillmereError("configuration", "请先选择接收现有人物的其他人物类型。");
  }
  if (!replacement) return characters;
  // The size of the receiving group is its last number as long as its characters count up from 1.
  // With one character there, the next two get 2 and 3, in the order of the character list.
  let order = characters.filter(({ group }) => group === replacement.id).length;
  return changeEach(characters, (character) => {
    if (character.group !== characterTypeId) return character;
    order += 1;
    return { ...character, group: replacement.id, order };
  });
}
