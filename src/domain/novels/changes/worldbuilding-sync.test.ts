import { describe, expect, it } from "vitest";
import { smallNovel, withLedgerFact } from "../../../../tests/support/works/small-novel";
import { buildLongWorldbuildingSyncPlan } from "./worldbuilding-sync";

const NOW = "2026-02-02T08:00:00.000Z";

function load(current: unknown, revision: string, source: unknown) {
  let made = 0;
  return buildLongWorldbuildingSyncPlan(current, revision, source, {
    now: NOW,
    nextId: (prefix) => `${prefix}_n${++made}`,
  });
}

describe("loading the worldbuilding of another novel", () => {
  const novel = smallNovel();
  const [text, list] = novel.worldbuilding;
  const source = {
    ...novel,
    bookId: "longbook_other",
    // Stored the other way round than the author sees them.
    worldbuilding: [
      { ...list, order: 2 },
      { ...text, order: 1 },
    ],
  };

  it("copies every category and file under new ids, and replaces the old ones", () => {
    const { plan, ...counts } = load(novel, novel.updatedAt, source);

    expect(counts).toEqual({
      createdCategoryCount: 2,
      deletedCategoryCount: 2,
      writtenFileCount: 4,
    });
    expect(plan.index).toMatchObject({
      updatedAt: NOW,
      worldbuilding: [
        { id: "world_n1", title: "势力", order: 1, format: "text" },
        { id: "world_n2", title: "地理", items: [{ id: "worlditem_n3" }, { id: "worlditem_n4" }] },
      ],
    });
    expect(plan.prewrites.map((write) => [write.kind, write.reference.path])).toEqual([
      ["copy-worldbuilding", "long/worldbuilding/world_n1/content.md"],
      ["copy-worldbuilding", "long/worldbuilding/world_n2/overview.md"],
      ["copy-worldbuilding", "long/worldbuilding/world_n2/items/worlditem_n3.md"],
      ["copy-worldbuilding", "long/worldbuilding/world_n2/items/worlditem_n4.md"],
    ]);
    expect(plan.deleteAfterCommit).toHaveLength(4);
    expect(plan.index.plot).toEqual(novel.plot);
  });

  it("counts what each novel had", () => {
    const three = [0, 1, 2].map((n) => ({
      ...text,
      id: `world_t${n}`,
      title: `分类${n}`,
      order: n + 1,
      file: {
        id: `file_world_t${n}:content`,
        path: `long/worldbuilding/world_t${n}/content.md`,
        updatedAt: NOW,
      },
    }));
    const counts = (current: readonly unknown[], other: readonly unknown[]) => {
      const { plan: _, ...numbers } = load({ ...novel, worldbuilding: current }, novel.updatedAt, {
        ...source,
        worldbuilding: other,
      });
      return numbers;
    };

    expect(counts(three, three.slice(0, 2))).toEqual({
      createdCategoryCount: 2,
      deletedCategoryCount: 3,
      writtenFileCount: 2,
    });
    expect(counts([], three)).toMatchObject({ createdCategoryCount: 3, deletedCategoryCount: 0 });
  });

  it("is refused when the ledger names a category", () => {
    const named = withLedgerFact(novel, { domain: "world", subjectId: "world_1" });
    expect(() => load(named, novel.updatedAt, source)).toThrow("连续性账本仍引用“势力”");
  });

  it("is refused from itself, from an older state and from an empty world", () => {
    expect(() => load(novel, "old", novel)).toThrow("不能从当前长篇加载世界观。");
    expect(() => load(novel, "old", { ...source, worldbuilding: [] })).toThrow(
      "长篇结构已在其他操作中更新，请刷新后重试。",
    );
    expect(() => load(novel, novel.updatedAt, { ...source, worldbuilding: [] })).toThrow(
      "所选长篇没有可加载的世界观分类。",
    );
  });
});
