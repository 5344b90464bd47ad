/*
 * Tests what the schemas of sync accept, from settings to revisions and file paths, and the
 * helpers that work on stored state. The refusals mostly start from a valid value and spoil one
 * part of it, so that a failure points to that part. The sealing test is a sequence: it seals
 * metadata, seals the result again, opens it, then opens it once more with an emptied vault.
 */
import { describe, expect, it } from "vitest";
import { QuillmereError } from "@/domain/core/app-error";
import { parse, safeParse } from "@/domain/core/schema";
import { syncConfigSchema } from "./config";
import { syncDependencies } from "./dependencies";
import { SyncPendingWriteError, syncErrorMessage } from "./errors";
import { compactSyncHistory, hasTextOfItsOwn } from "./history";
import { type SyncItem, syncItemSchema } from "./item";
import { safeSyncFile } from "./item-checks";
import { newSyncMetadata, type SyncMetadata, syncIssue, syncMetadataSchema } from "./metadata";
import {
  collectSealedRefs,
  maskSyncSecret,
  openSyncMetadata,
  sealSyncMetadata,
} from "./models/secrets";
import { syncRevisionSchema } from "./remote-records";

const at = "2030-01-01T00:00Z";
const BOOK = { kind: "book", id: "b", title: "雪夜" } as const;
const entryOf = (item: SyncItem | null, id = "h") => ({
  id,
  key: "k",
  title: "",
  at,
  description: "",
  item,
});

describe("settings", () => {
  const config = {
    schemaVersion: 1,
    provider: "webdav",
    endpoint: "https://dav.example.com/",
    username: " author ",
    deviceName: "手机",
  };

  it("fill in their defaults", () => {
    const defaults = { directory: "QuillmereSync", spaceId: null, excludedKeys: [] };
    expect(parse(syncConfigSchema, config)).toEqual({ ...config, ...defaults, username: "author" });
  });

  // Each row spoils one field of the config that is accepted above. The last adds an unknown
  // member, so that a password can't slip into the settings unnoticed.
  it.each([
    { endpoint: "http://dav.example.com/" },
    { endpoint: "https://me:pw@dav.example.com/" },
    { endpoint: "https://dav.example.com/?a" },
    { endpoint: "dav.example.com" },
    { directory: "a/../b" },
    { spaceId: "a.b" },
    { deviceName: " " },
    { password: "secret" },
  ])("refuse %o", (change) => {
    expect(safeParse(syncConfigSchema, { ...config, ...change }).success).toBe(false);
  });
});

it("reads older metadata, but takes no list for a map", () => {
  // Takes out exactly the members for which the schema has a default; parsing must put them back.
  const { ancestors, lastCheckedAt, devices, pendingIssues, ...older } = newSyncMetadata("d");
  expect(parse(syncMetadataSchema, older)).toEqual(newSyncMetadata("d"));
  // A list is an object in JavaScript too, so a check for an object alone would let it pass as an
  // empty map.
  expect(safeParse(syncMetadataSchema, { ...older, baselines: [] }).success).toBe(false);
});

it("checks every path and every entry of a map of files", () => {
  const identity = { kind: "book", id: "b", title: "雪夜" };
  const isRevision = (files: unknown) =>
    safeParse(syncRevisionSchema, { ...identity, clock: {}, files }).success;
  const ref = { hash: "a".repeat(64), pack: "b".repeat(64) };
  // Shows that the identity and `ref` are valid, so the refusals below come from the paths and
  // entries.
  expect(isRevision({ "a/一.md": ref })).toBe(true);
  const paths = ["", "a//b", "../a", "a:b", "a\n", "constructor", "a".repeat(2049)];
  const refs = [null, "a", { hash: ref.hash }, { ...ref, pack: "../a" }, { ...ref, size: 1 }];
  // One fault to a map: first a list in place of a map, then each bad path with a good reference,
  // then each bad reference under a good path.
  const maps = [[], ...paths.map((path) => ({ [path]: ref })), ...refs.map((a) => ({ a }))];
  expect(maps.filter(isRevision)).toEqual([]);
  // An item holds the texts themselves, so a reference that is valid in a revision is refused
  // here.
  expect(safeParse(syncItemSchema, { ...identity, files: { a: ref } }).success).toBe(false);
});

it("syncs a project's texts and structure, and nothing that belongs to one device", () => {
  const synced = ["quillmere.json", "long/index.json", "long/ledger/a-1.json", "agents/正文.md"];
  // These come close to allowed paths: a manifest below the root, a ledger file one folder too
  // deep, a hidden folder.
  const kept = ["a/quillmere.json", "long/ledger/a/b.json", "a/.b/c.md", "a/agent/b.md", "a.txt"];
  const leftovers = ["a.tmp-1.md", "a.corrupt-1/b.md", "conversation.json/a.md", ".a.md"];
  expect([...synced, ...kept, ...leftovers].filter(safeSyncFile)).toEqual(synced);
});

it("finds the libraries of works and groups", () => {
  const manifest = { linkedMaterialIdsByKind: { a: ["m"], b: ["m", 1] }, members: { a: "s" } };
  const item = { id: "i", title: "t", files: { "quillmere.json": JSON.stringify(manifest) } };
  // The id `m` is listed twice but comes out once, and the number beside it yields nothing.
  // `members` counts only for a group.
  expect(syncDependencies({ ...item, kind: "book" })).toEqual(["material-library:m"]);
  expect(syncDependencies({ ...item, kind: "skill-group" })).toContain("skill-library:s");
});

// One entry remains for the key: the newest that differs from the current item, here `old`.
// Failing that it is the newest with an item, even an equal one, and failing that the newest
// deletion.
it.each([
  [["now", "old", "older"], 1],
  [[null, "now", "now"], 1],
  [[null, null], 0],
])("keeps of the history %j the entry %i", (titles, kept) => {
  const book = (title: string): SyncItem => ({ kind: "book", id: "b", title, files: {} });
  const history = titles.map((title, n) => entryOf(title === null ? null : book(title), `h${n}`));
  expect(compactSyncHistory(history, () => book("now"))).toEqual([history[kept]]);
});

// The second column is the item in question, the third another version that may already hold its
// text. `一` counts as held elsewhere because `一二` continues it, even under another path.
it.each<[string, SyncItem["files"], SyncItem["files"], boolean]>([
  ["a new line", { "a.md": "一\n二" }, { "a.md": "一" }, true],
  ["a line that was written on, in another document", { "a.md": "一" }, { "b.md": "一二" }, false],
  ["an overview", { "x.json": '{"a":"","b":"一 二"}' }, { "x.json": '{"a":"","b":"一"}' }, true],
  ["ids, paths and times", { "x.json": '{"a":"2030-01-01T00:00Z","b":"a/b-1"}' }, {}, false],
  ["an API key", { "secret.json": '{"apiKey":"sk-1"}' }, {}, true],
])("knows whether an item has text of its own: %s", (_, files, others, expected) => {
  const book = (held: SyncItem["files"]): SyncItem => ({ ...BOOK, files: held });
  expect(hasTextOfItsOwn(book(files), [null, book(others)])).toBe(expected);
});

it("seals every copy of an API key, and drops the file of one that the vault has lost", async () => {
  // A different key for each `n` keeps the copies apart, so one put back in the wrong place would
  // show.
  const model = (n: number): SyncItem => ({
    kind: "model-config",
    id: "m",
    title: "m",
    files: { "quillmere.json": "{}", "secret.json": `sk-${n}` },
  });
  const revision = { kind: "model-config", id: "m", title: "m", clock: {}, files: null } as const;
  const issue = syncIssue({ key: "k", title: "", reason: "conflict", message: "" });
  const versions = [{ deviceName: "乙", item: model(5), clock: {} }];
  // The copies sit in a baseline, an ancestor, the history, and an issue's local, base and
  // version, which makes the 6 references expected below. The second issue has no `base` and must
  // not gain one.
  const metadata: SyncMetadata = {
    ...newSyncMetadata("d"),
    baselines: { k: { revision, item: model(0) } },
    ancestors: { k: [{ revision, item: model(1) }] },
    history: [entryOf(model(2))],
    pendingIssues: [{ ...issue, local: model(3), base: model(4), versions }, issue],
  };
  const texts: string[] = [];
  const vault = {
    // The reference is the text's index in `texts`: `push` gives the new length, so the first text
    // gets 0.
    seal: async (text: string) => String(texts.push(text) - 1),
    open: async (reference: string) => texts[Number(reference)] ?? null,
  };
  const sealed = await sealSyncMetadata(metadata, vault);
  expect(JSON.stringify(sealed)).not.toContain("sk-");
  expect(collectSealedRefs(sealed).size).toBe(6);
  // Sealing again must leave references alone; otherwise one opening would yield a reference in
  // place of the key.
  expect(await sealSyncMetadata(sealed, vault)).toStrictEqual(sealed);
  expect(await openSyncMetadata(sealed, vault)).toStrictEqual(metadata);
  // Emptying the list makes `open` give null for every reference.
  texts.length = 0;
  expect(JSON.stringify(await openSyncMetadata(sealed, vault))).not.toContain("secret.json");
});

it("shows nothing of a short key, and no unknown error text", () => {
  // A key of 15 characters is hidden whole; from 16 on, the last four show.
  expect(["123456789012345", "1234567890123456"].map(maskSyncSecret)).toEqual(["••••", "••••3456"]);
  const failures = [
    new Error("同步已取消。"),
    new SyncPendingWriteError("未完成", null),
    new QuillmereError("configuration", "自定义模型数量已达上限，请先删除不用的模型。"),
    new QuillmereError("storage", "无法写入。", { cause: new Error("write failed: ENOSPC") }),
    new Error("sk-1"),
  ];
  // The fourth text comes from the `ENOSPC` in the cause, not from the error's own message. The
  // last error is an unknown one, so general advice replaces its text, which might contain a key.
  expect(failures.map(syncErrorMessage)).toEqual([
    "同步已取消。",
    "未完成",
    "自定义模型数量已达上限，请先删除不用的模型。",
    "本机存储空间不足，请清理后重试。",
    "同步未完成，请检查连接、作品保存状态后重试。",
  ]);
});
