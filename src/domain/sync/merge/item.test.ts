/*
 * Pins down how synced items are compared, merged, resolved and previewed. The cases build small
 * items in memory, run them through the comparison and merge functions, and check the exact files
 * and conflict names that come back. Merging is tested from single lists up to whole items, then
 * through `resolveSyncVersion`, which settles an issue in favour of one side. Expected JSON text
 * is compared literally, so key order and the final newline matter.
 */
import { describe, expect, it } from "vitest";
import { syncContent, syncVersionPreview } from "@/domain/standalone/sync-versions";
import { stableSyncJson, syncEqual } from "@/domain/sync/canonical-json";
import { sameSyncContent } from "@/domain/sync/content";
import type { SyncItem } from "@/domain/sync/item";
import { syncIssue } from "@/domain/sync/metadata";
import { resolveSyncVersion } from "@/domain/sync/versions";
import { mergeSyncItems } from "./item";
import { CONFLICT, mergeValues } from "./value";

/**
 * Kind and id are fixed, so two of these items can differ only in title and files.
 */
function book(files: SyncItem["files"], title = "雪夜"): SyncItem {
  return { kind: "book", id: "b", title, files };
}
const json = (value: unknown) => book({ "x.json": JSON.stringify(value) });

describe("comparing", () => {
  it("agrees with the canonical text", () => {
    // These are values on which JSON text and plain comparison can part: `JSON.stringify` writes
    // NaN as null, -0 as 0 and `[undefined]` as `[null]`, and leaves out a member that is
    // undefined. `JSON.parse` is used for the last because it creates an own `__proto__` member,
    // where a literal would set the prototype.
    const values = [
      ...[null, Number.NaN, 0, -0, "0", false, [], [null], [undefined], [0], {}],
      ...[{ a: undefined }, { a: null }, { a: 1, b: 2 }, { b: 2, a: 1 }, { 0: 0 }, { toString: 1 }],
      JSON.parse('{"__proto__":{}}'),
    ];
    for (const a of values) {
      expect(syncEqual(a, undefined)).toBe(false);
      for (const b of values) expect(syncEqual(a, b)).toBe(stableSyncJson(a) === stableSyncJson(b));
    }
  });

  // `updatedAt`, `revision` and `projectRevision` don't count, at the top or inside a list, but
  // `createdAt` and the title do. The same `revision` text in a Markdown file is the author's
  // writing, so it counts too.
  it.each([
    [json({ a: [{ updatedAt: 1 }], revision: 1 }), json({ projectRevision: 2, a: [{}] }), true],
    [json({ a: [{ createdAt: 1 }] }), json({ a: [{}] }), false],
    [book({}), book({}, "别名"), false],
    [book({ "a.md": "" }), book({ "b.md": "" }), false],
    [book({ "a.md": '{"revision":1}' }), book({ "a.md": "{}" }), false],
    [book({}), null, false],
  ])("ignores bookkeeping and nothing else (%#)", (a, b, same) => {
    expect(sameSyncContent(a, b)).toBe(same);
    expect(syncEqual(syncContent(a), syncContent(b))).toBe(same);
  });
});

describe("merging lists", () => {
  /** A capital is that element with a change. */
  const list = (ids: string) => [...ids].map((text) => ({ id: text.toLowerCase(), text }));

  // Each row is base, local, remote and result. In the last, only local moved the shared ids, so
  // its order b, c, a stands, and x follows c as it did on its own side: bcxa. Two insertions
  // after the same id are sorted by id, giving axyb whichever device merges.
  it.each([
    ["an edit and an insertion, which ends up last", "ab", "Ab", "axb", "Abx"],
    ["an edit and a move", "abc", "Abc", "cab", "cAb"],
    ["an edit and a deletion of another", "abc", "Abc", "ab", "Ab"],
    ["an edit and a deletion of the same", "ab", "Ab", "b", CONFLICT],
    ["two moves", "abc", "bac", "acb", CONFLICT],
    ["two insertions at one place", "ab", "ayb", "axb", "axyb"],
    ["a move and an insertion", "abc", "bca", "abcx", "bcxa"],
  ])("%s", (_, base, local, remote, merged) => {
    const expected = typeof merged === "string" ? list(merged) : merged;
    expect(mergeValues(list(base), list(local), list(remote), CONFLICT)).toEqual(expected);
  });

  it("follows the preferred order, and takes lists without distinct ids whole", () => {
    // x is missing from the preferred list and still survives, because a preference settles
    // collisions and doesn't remove additions.
    expect(mergeValues(list("a"), list("ax"), list("ya"), list("ya"))).toEqual(list("yax"));
    // With a twice in the list, elements can't be paired by id, so two edits to different elements
    // still collide.
    expect(mergeValues(list("aab"), list("Aab"), list("aaB"), CONFLICT)).toBe(CONFLICT);
    expect(mergeValues([1], [2], [3], [3])).toEqual([3]);
  });
});

describe("merging items", () => {
  // Only local changed b, only remote set a to null, and only local removed `gone`, so all three
  // changes go through. Both sides changed `revision`, yet it is no conflict: local's 2 is taken.
  it("merges JSON by member, with this device's bookkeeping", () => {
    const { item } = mergeSyncItems(
      json({ b: 1, a: 1, gone: 1, revision: 1 }),
      json({ b: 2, a: 1, revision: 2 }),
      json({ b: 1, a: null, gone: 1, revision: 3 }),
    );
    expect(item?.files).toEqual({ "x.json": '{"a":null,"b":2,"revision":2}\n' });
  });

  // Each file stands for one case: a.md is edited on both sides, b.md edited here and deleted
  // there, c.md deleted there only, d.md added there only. In x.json, a collides and b changed
  // only here.
  const base = book({ "a.md": "旧", "b.md": "旧", "c.md": "旧", "x.json": '{"a":0,"b":0}' });
  const local = book({ "a.md": "甲", "b.md": "甲", "c.md": "旧", "x.json": '{"a":1,"b":1}' }, "甲");
  const remote = book({ "a.md": "乙", "d.md": "乙", "x.json": '{"a":2,"b":0}' }, "乙");

  // Conflicting files are left out of the item, and the title falls back to local's. c.md goes
  // without a conflict, since local never touched it. Without a base, the whole item is the one
  // conflict.
  it("names every conflict", () => {
    expect(mergeSyncItems(base, local, remote)).toEqual({
      item: book({ "d.md": "乙" }, "甲"),
      conflicts: ["作品名称", "a.md", "b.md", "x.json"],
    });
    expect(mergeSyncItems(null, local, remote)).toEqual({ item: local, conflicts: ["作品"] });
  });

  it("resolves an issue for one side, and keeps what doesn't collide or was deleted elsewhere", () => {
    const versions = [{ deviceName: "乙", item: remote, clock: {} }];
    const issue = syncIssue({
      key: "k",
      title: "",
      reason: "conflict",
      message: "",
      local,
      versions,
    });
    // Choosing remote takes its a.md and a, and drops b.md, but keeps local's b of 1, which
    // collides with nothing.
    expect(resolveSyncVersion({ ...issue, base }, remote)).toEqual(
      book({ "a.md": "乙", "d.md": "乙", "x.json": '{"a":2,"b":1}\n' }, "乙"),
    );
    // Without a base there is nothing to merge against, so the chosen version comes back as the
    // same object.
    expect(resolveSyncVersion(issue, remote)).toBe(remote);
    // c.md stays when local is chosen, although a plain merge would drop it.
    expect(resolveSyncVersion({ ...issue, base }, local)).toEqual(
      book({ ...local.files, "d.md": "乙", "x.json": '{"a":1,"b":1}\n' }, "甲"),
    );
    // A conflict about the whole item is settled whole, even with a base at hand.
    expect(resolveSyncVersion({ ...issue, base, paths: ["作品"] }, local)).toBe(local);
  });
});

it("keeps the changes elsewhere in a text of which one line collides", () => {
  const base = book({ "a.md": "一\n二\n三" });
  const local = book({ "a.md": "甲\n二\n三" });
  const remote = book({ "a.md": "乙\n二\n三\n四" });
  const versions = [{ deviceName: "乙", item: remote, clock: {} }];
  const about = { key: "k", title: "", reason: "conflict", message: "" } as const;
  const issue = { ...syncIssue({ ...about, paths: ["a.md"], local, versions }), base };
  // Only the first line collides. Local's 甲 wins there, and the fourth line that remote added is
  // kept.
  expect(resolveSyncVersion(issue, local)).toEqual(book({ "a.md": "甲\n二\n三\n四" }));
  expect(resolveSyncVersion(issue, remote)).toEqual(remote);
});

it("takes an entry with its text when the chosen side has changed what the other deleted", () => {
  const entries = '{"entries":[{"id":"e"}]}';
  const base = book({ "e.md": "旧", "x.json": entries });
  const local = book({ "x.json": '{"entries":[]}' });
  const remote = book({ "e.md": "新", "x.json": entries });
  const paths = ["e.md"];
  const versions = [{ deviceName: "乙", item: remote, clock: {} }];
  const about = { key: "k", title: "", reason: "conflict", message: "" } as const;
  const issue = { ...syncIssue({ ...about, paths, local, versions }), base };
  // Merged alone, x.json would lose the entry, as only local changed that file, and e.md would be
  // left without one. Choosing remote has to bring back both.
  expect(resolveSyncVersion(issue, remote)).toEqual(remote);
  expect(resolveSyncVersion(issue, local)).toEqual(local);
});

it("keeps a new entry with its text when the chosen side has deleted what the other changed", () => {
  const entries = (...list: readonly object[]) => `${stableSyncJson({ entries: list })}\n`;
  const base = book({ "e.md": "旧", "x.json": entries({ id: "e", title: "旧" }) });
  const files = { "e.md": "旧", "n.md": "新" };
  const local = book({ ...files, "x.json": entries({ id: "e", title: "改" }, { id: "n" }) });
  const remote = book({ "x.json": entries() });
  const versions = [{ deviceName: "乙", item: remote, clock: {} }];
  const about = { key: "k", title: "", reason: "conflict", message: "" } as const;
  const issue = { ...syncIssue({ ...about, paths: ["x.json"], local, versions }), base };
  // The collision is over e, retitled here and deleted there, so e goes along with e.md. Remote
  // never knew n, so its entry and its text both stay.
  expect(resolveSyncVersion(issue, remote)).toEqual(
    book({ "n.md": "新", "x.json": entries({ id: "n" }) }),
  );
});

describe("previewing a version", () => {
  const chapters = [{ id: "1", title: "起", order: 1 }];
  it.each([
    [null, "作品", "此版本已删除"],
    [book({ "a.md": "文", "x.json": "{}" }), "作品", "雪夜\n\na.md\n文"],
    [book({}), "a.md", "此版本不含该内容"],
    [json({ chapters, genre: "悬疑", revision: 2 }), "x.json", "与对方的结构相同"],
    [json({ chapters: [] }), "x.json", "章节 / 起：已删除\n章节：空\n题材：无"],
    [
      json({ chapters: [{ ...chapters[0], order: 2 }, true], genre: "悬疑" }),
      "x.json",
      "章节 / 起 / 顺序：2\n章节 / 第 2 项：true",
    ],
  ])("%#", (version, conflict, preview) => {
    // Each version is previewed against the same other side. For JSON, the preview lists only what
    // differs from that side, and an element without a title is named by its position, as in 第 2
    // 项.
    expect(syncVersionPreview(version, conflict, json({ chapters, genre: "悬疑" }))).toBe(preview);
  });
});
