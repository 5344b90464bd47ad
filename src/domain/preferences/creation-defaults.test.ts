/*
 * Checks the built-in defaults for new works and the limits that their schemas enforce. Each table
 * row replaces some fields of a valid default and names the exact issues expected, as a path and a
 * message, so an extra issue fails the case as well as a missing one.
 */
import { describe, expect, it } from "vitest";
import { issuesOf } from "../../../tests/support/issues";
import {
  bookCreationDefaultsSchema,
  createBookCreationDefaults,
  createLongCreationDefaults,
  createWorkspaceCreationDefaults,
  longCreationDefaultsSchema,
  workspaceCreationDefaultsSchema,
} from "./creation-defaults";

/**
 * Keys and titles carry the index, so no entry repeats another and a case can test the count
 * alone.
 */
const stages = (count: number, enabled = true) =>
  Array.from({ length: count }, (_, i) => ({
    key: `stage_${i}`,
    title: `阶段 ${i}`,
    description: "",
    enabled,
  }));
const items = (count: number) =>
  Array.from({ length: count }, (_, i) => ({ key: `item_${i}`, title: `人物 ${i}` }));

describe("the defaults of new works", () => {
  it("are valid as they are built in", () => {
    const defaults = createWorkspaceCreationDefaults();
    expect(issuesOf(workspaceCreationDefaultsSchema, defaults)).toEqual([]);
    expect(
      defaults.short.plotStages.filter(({ enabled }) => enabled).map(({ title }) => title),
    ).toEqual(["剧情设计", "导语设计", "剧情细化"]);
    expect(defaults.long.worldbuilding[6]).toEqual({
      key: "world_6",
      title: "物品",
      format: "list",
    });
    expect(defaults.long.characterTypes[0]).toEqual({
      key: "protagonist",
      title: "主角",
      builtinId: "protagonist",
    });
  });

  const book = createBookCreationDefaults();
  const repeated = "同类条目的名称和标识不能重复。";

  // The document limit counts one extra: 31 stages, 4064 characters and 1 make 4096 and pass, and
  // one more character makes 4097. In the repeat case " ANN " matches Ann once trimmed and
  // lowercased, and Bo is reported for its key although the issue names its title.
  it.each<[changes: object, issues: readonly string[]]>([
    [{ plotStages: stages(32) }, []],
    [{ plotStages: stages(33) }, ["plotStages: 剧情结构最多支持 32 项。"]],
    [{ plotStages: stages(2, false) }, ["plotStages: 至少需要启用一个剧情结构项。"]],
    [
      { plotStages: [] },
      ["plotStages: 至少保留一个剧情结构项。", "plotStages: 至少需要启用一个剧情结构项。"],
    ],
    [
      { plotStages: [{ key: "1a", title: " ", description: "", enabled: true }] },
      ["plotStages.0.key: 模板标识无效。", "plotStages.0.title: 名称不能为空。"],
    ],
    [
      {
        characterStructure: {
          format: "list",
          items: [
            { key: "a", title: "Ann" },
            { key: "b", title: " ANN " },
            { key: "a", title: "Bo" },
          ],
        },
      },
      [
        `characterStructure.items.1.title: ${repeated}`,
        `characterStructure.items.2.title: ${repeated}`,
      ],
    ],
    [{ plotStages: stages(31), characterStructure: { format: "list", items: items(4064) } }, []],
    [
      { plotStages: stages(31), characterStructure: { format: "list", items: items(4065) } },
      ["characterStructure.items: 剧情与人物文档总数不能超过 4096。"],
    ],
  ])("of a book are checked (%#)", (changes, issues) => {
    // A changed field replaces the default one as a whole, so characterStructure is given with
    // both its format and its items.
    expect(issuesOf(bookCreationDefaultsSchema, { ...book, ...changes })).toEqual(issues);
  });

  // Worldbuilding may be empty but character types may not. In the last row keys and titles
  // differ, so the repeated builtinId is the sole cause of its issue.
  it.each<[changes: object, issues: readonly string[]]>([
    [{ worldbuilding: [] }, []],
    [{ characterTypes: [] }, ["characterTypes: 至少需要保留一个人物类型。"]],
    [
      {
        characterTypes: [
          { key: "a", title: "主角", builtinId: "passerby" },
          { key: "b", title: "配角", builtinId: "passerby" },
        ],
      },
      ["characterTypes: 内置人物类型不能重复。"],
    ],
  ])("of a novel are checked (%#)", (changes, issues) => {
    const novel = createLongCreationDefaults();
    expect(issuesOf(longCreationDefaultsSchema, { ...novel, ...changes })).toEqual(issues);
  });
});
