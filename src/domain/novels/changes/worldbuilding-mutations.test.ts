import { describe, expect, it } from "vitest";
import { parseLongWorkspaceIndex } from "@/domain/novels/rules/index-validation";
import { smallNovel, WRITTEN_AT } from "../../../../tests/support/works/small-novel";
import { type LongWorldbuildingMutation, mutateLongWorldbuilding } from "./worldbuilding-mutations";

const NOW = "2026-02-02T08:00:00.000Z";
const novel = { ...smallNovel(), updatedAt: NOW };

function edit(mutation: LongWorldbuildingMutation, index = novel) {
  const plan = mutateLongWorldbuilding(index, mutation, (prefix) => `${prefix}_new`);
  return { ...plan, index: parseLongWorkspaceIndex(plan.index) };
}

describe("worldbuilding categories", () => {
  it.each(["text", "list"] as const)("are created with a file of their own (%s)", (format) => {
    const { index, prewrites } = edit({ type: "create-worldbuilding", title: " 历史 ", format });

    const name = format === "text" ? "content" : "overview";
    const file = {
      id: `file_world_new:${name}`,
      path: `long/worldbuilding/world_new/${name}.md`,
      updatedAt: NOW,
    };
    expect(index.worldbuilding[2]).toMatchObject({
      id: "world_new",
      title: "历史",
      order: 3,
      format,
    });
    expect(prewrites).toEqual([{ kind: "initial", reference: file, content: "# 历史\n\n" }]);
  });

  it("keep their texts when a list becomes one text", () => {
    const { index, prewrites, deleteAfterCommit } = edit({
      type: "update-worldbuilding",
      categoryId: "world_2",
      title: "山川",
      format: "text",
    });

    expect(index.worldbuilding[1]).toMatchObject({ id: "world_2", title: "山川", format: "text" });
    expect(prewrites).toMatchObject([
      {
        kind: "merge-worldbuilding",
        reference: { id: "file_world_2:content", updatedAt: NOW },
        title: "山川",
        overview: { id: "file_world_2:overview" },
        items: [
          { title: "北境", file: { id: "file_worlditem_1:content" } },
          { title: "南海", file: { id: "file_worlditem_2:content" } },
        ],
      },
    ]);
    expect(deleteAfterCommit).toHaveLength(3);
  });

  it("keep their text as the overview when they become a list", () => {
    const { index, prewrites, deleteAfterCommit } = edit({
      type: "update-worldbuilding",
      categoryId: "world_1",
      title: "势力",
      format: "list",
    });

    const overview = { id: "file_world_1:overview", updatedAt: WRITTEN_AT };
    expect(index.worldbuilding[0]).toMatchObject({ format: "list", overview, items: [] });
    expect(prewrites).toMatchObject([
      { kind: "copy-worldbuilding", reference: overview, source: { id: "file_world_1:content" } },
    ]);
    expect(deleteAfterCommit).toMatchObject([{ id: "file_world_1:content" }]);
  });

  it("trade places with their neighbour, and close the gap of a deleted one", () => {
    const moved = edit({ type: "move-worldbuilding", categoryId: "world_2", direction: "up" });
    const deleted = edit({ type: "delete-worldbuilding", categoryId: "world_2" }, moved.index);

    expect(moved.index.worldbuilding.map(({ id, order }) => [id, order])).toEqual([
      ["world_2", 1],
      ["world_1", 2],
    ]);
    expect(deleted.index.worldbuilding).toMatchObject([{ id: "world_1", order: 1 }]);
    expect(deleted.deleteAfterCommit).toHaveLength(3);
  });

  it.each<[string, LongWorldbuildingMutation]>([
    [
      "世界观分类名称不能为空，且最多 256 字。",
      { type: "create-worldbuilding", title: " ", format: "text" },
    ],
    ["“地理”已经存在。", { type: "create-worldbuilding", title: " 地理 ", format: "text" }],
    [
      "“地理”已经存在。",
      { type: "update-worldbuilding", categoryId: "world_1", title: "地理", format: "text" },
    ],
    ["该世界观分类已删除或不存在。", { type: "delete-worldbuilding", categoryId: "world_9" }],
    [
      "世界观分类已经位于列表边界。",
      { type: "move-worldbuilding", categoryId: "world_2", direction: "down" },
    ],
  ])("refuse with %s", (message, mutation) => {
    expect(() => edit(mutation)).toThrow(message);
  });
});
