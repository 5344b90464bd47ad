/*
 * Runs character type edits on a small fixture novel and checks the resulting lists and the
 * refusal messages. The `edit` helper applies a mutation and parses the result, so an accepted
 * edit must also satisfy the rules for a whole index. Edits are chained by passing one result into
 * the next call.
 */
import { describe, expect, it } from "vitest";
import { parseLongWorkspaceIndex } from "@/domain/novels/rules/index-validation";
import { smallNovel } from "../../../../tests/support/works/small-novel";
import {
  type LongCharacterTypeMutation,
  mutateLongCharacterTypes,
} from "./character-type-mutations";

const novel = smallNovel();
/**
 * The id generator is fixed, so a created type can be named as `chartype_new` in the next step. A
 * second creation in the same chain would get the same id.
 */
const edit = (mutation: LongCharacterTypeMutation, index = novel) =>
  parseLongWorkspaceIndex(mutateLongCharacterTypes(index, mutation, (prefix) => `${prefix}_new`));

describe("character types", () => {
  it("are added at the end, renamed and moved", () => {
    const added = edit({ type: "create-character-type", title: " 反派 " });
    // The new type comes fifth, after the four of the fixture. One step up makes it fourth and
    // pushes "路人" to fifth.
    const moved = edit(
      { type: "move-character-type", characterTypeId: "chartype_new", direction: "up" },
      added,
    );
    const renamed = edit(
      { type: "update-character-type", characterTypeId: "protagonist", title: "主角" },
      moved,
    );

    expect(renamed.characterTypes.map(({ title, order }) => [title, order])).toEqual([
      ["主角", 1],
      ["主要配角", 2],
      ["次要配角", 3],
      ["反派", 4],
      ["路人", 5],
    ]);
  });

  it("hand their characters over when they are deleted", () => {
    const { characters, characterTypes } = edit({
      type: "delete-character-type",
      characterTypeId: "passerby",
      replacementTypeId: "protagonist",
    });

    expect(characterTypes).toHaveLength(3);
    // The protagonist group had one character, so the two that join it count on from there and get
    // 2 and 3.
    expect(characters.map(({ name, group, order }) => [name, group, order])).toEqual([
      ["沈青", "protagonist", 1],
      ["陆远", "protagonist", 2],
      ["阿九", "protagonist", 3],
    ]);
  });

  it("need nobody to take over when they are empty, and one always stays", () => {
    const characterTypeId = "major_supporting";
    expect(edit({ type: "delete-character-type", characterTypeId }).characterTypes).toHaveLength(3);

    // The types are changed before the characters are looked at, so this refusal comes first and
    // the shortened index is never parsed.
    const last = { ...novel, characters: [], characterTypes: novel.characterTypes.slice(0, 1) };
    expect(() =>
      edit({ type: "delete-character-type", characterTypeId: "protagonist" }, last),
    ).toThrow("至少需要保留一个人物类型。");
  });

  it.each<[string, LongCharacterTypeMutation]>([
    ["人物类型名称不能为空，且最多 256 字。", { type: "create-character-type", title: "" }],
    ["“路人”已经存在。", { type: "create-character-type", title: "路人" }],
    [
      "该人物类型已删除或不存在。",
      { type: "delete-character-type", characterTypeId: "chartype_gone" },
    ],
    [
      "人物类型已经位于列表边界。",
      { type: "move-character-type", characterTypeId: "protagonist", direction: "up" },
    ],
    [
      "请先选择接收现有人物的其他人物类型。",
      {
        type: "delete-character-type",
        characterTypeId: "passerby",
        replacementTypeId: "passerby",
      },
    ],
  ])("refuse with %s", (message, mutation) => {
    expect(() => edit(mutation)).toThrow(message);
  });
});
