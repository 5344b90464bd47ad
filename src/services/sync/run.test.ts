/*
 * Runs whole syncs between simulated devices that share one in-memory storage, and compares what
 * each is left with: its works, issues and history, and the requests that the storage has seen. A
 * test edits on one or more devices, then syncs them in a chosen order, since a device learns of
 * another's edit only after that one has published it. The storage's `before` hook runs ahead of a
 * request and is where failures, typing or another device's sync are let in. It stays in force
 * until it is replaced, so tests put an empty function back before the part that should succeed.
 */
import { describe, expect, it } from "vitest";
import { parse, SchemaValidationError } from "@/domain/core/schema";
import { SyncItemValidationError, SyncPendingWriteError } from "@/domain/sync/errors";
import { type SyncItem, syncKey } from "@/domain/sync/item";
import { syncStatusSchema } from "@/domain/sync/status";
import {
  joinedDevices,
  type MemorySyncStorage,
  SyncDevice,
  syncedDevices,
  syncItem,
} from "../../../tests/support/sync/devices";

/**
 * An item's key is its kind and its id with a colon between them, so these must match the items
 * below.
 */
const STORY = "book:雪夜";
const OTHER = "book:归途";
const LIBRARY = "skill-library:文风";
/**
 * Three lines in one text let two devices edit the first and the last without touching each other,
 * and the second text allows edits in another file. The helper adds a `quillmere.json` of `{}`,
 * which counts as a file of the work too.
 */
const story = syncItem("book", "雪夜", { "1.md": "一\n二\n三\n", "2.md": "尾声" });
const other = syncItem("book", "归途", { "1.md": "启程" });
const library = syncItem("skill-library", "文风");
/**
 * Has the same key as `story`, so a test uses one or the other. Its manifest names the library
 * above, which makes the work depend on it.
 */
const bound = syncItem("book", "雪夜", {}, { linkedSkillIdsByKind: { style: ["文风"] } });
/**
 * Serves as the text of injected failures. Tests compare against it, so that a sync which fails
 * for another reason isn't taken for the expected break.
 */
const OFFLINE = "无法连接网盘，请检查网络和服务器地址。";

/** Both devices change the first line of each work, and the first one uploads. */
async function inConflict(...keys: string[]) {
  // Both works are set up even when only one is to collide: the other is then the one that must go
  // on syncing.
  const devices = await syncedDevices(story, other);
  const { a, b } = devices;
  for (const key of keys) {
    a.write(key, "1.md", "甲写的");
    b.write(key, "1.md", "乙写的");
  }
  // The first device publishes without hindrance. The second then finds a change on both sides, so
  // the returned status, with its issues and tokens, is that of the second device.
  await a.sync();
  return { ...devices, status: await b.sync() };
}

/**
 * Only the upload of a commit fails. Downloads, local writes and the upload of packs still happen,
 * and the head is never reached, as it is written after the commit. Other devices therefore go on
 * seeing the previous commit.
 */
function failPublishing(storage: MemorySyncStorage) {
  storage.before = ({ method, path }) => {
    if (method === "put" && path.includes("/commits/")) throw new Error(OFFLINE);
  };
}

/** A sync that receives what there is, and breaks off before it publishes. */
async function breakOffSync(storage: MemorySyncStorage, device: { sync(): Promise<unknown> }) {
  // The expected rejection also proves that the sync got as far as publishing; a sync with nothing
  // to publish would resolve and fail the test here.
  failPublishing(storage);
  await expect(device.sync()).rejects.toThrow(OFFLINE);
  storage.before = () => {};
}

/** The second device syncs just as the first one begins to upload. */
async function syncTogether(storage: MemorySyncStorage, first: SyncDevice, second: SyncDevice) {
  // The hook takes itself out before it starts the second sync. Otherwise the second device's own
  // first upload would start yet another sync, and so on. The result is two commits of which
  // neither knows the other's change.
  storage.before = async ({ method }) => {
    if (method !== "put") return;
    storage.before = () => {};
    await second.sync();
  };
  await first.sync();
}

describe("the first sync", () => {
  // Confirmation is the second argument of `service.sync`. Without it the call only describes what
  // would happen: here one work exists on each side, so neither may move. With it both move, which
  // gives two completed items, one up and one down.
  it("transfers nothing until the author has confirmed its preview", async () => {
    const { storage, b } = await joinedDevices(story);
    b.add(other);
    const preview = await b.service.sync();
    expect(preview.issues).toMatchObject([
      {
        reason: "first-sync",
        message: "本机 1 项，网盘 1 项；按作品身份合并，同名的不同作品会分别保留。",
        paths: ["归途", "雪夜"],
      },
    ]);
    expect(storage.requested("put")).toEqual([]);
    expect([...b.items.keys()]).toEqual([OTHER]);

    const status = await b.service.sync([], true);
    expect(parse(syncStatusSchema, status)).toMatchObject({
      firstSyncConfirmed: true,
      issues: [],
      progress: { phase: "complete", completed: 2, title: "已上传 1 项，已下载 1 项" },
    });
    expect(b.items.get(STORY)).toEqual(story);
    expect(b.forgottenWorks).toEqual([STORY]);
  });

  // Without its metadata and works the second device is a newcomer again, while the storage still
  // holds the deletion as a revision without files. The preview must count zero on both sides and
  // not list the deleted work.
  it("announces no work that was deleted elsewhere before", async () => {
    const { a, b } = await syncedDevices(story);
    a.items.delete(STORY);
    const deletion = { key: STORY, dirty: true, deletedOn: "local" };
    expect((await a.service.status()).items).toMatchObject([deletion]);
    await a.sync();
    b.metadata = null;
    b.items.clear();
    await b.join();
    const message = "本机 0 项，网盘 0 项；按作品身份合并，同名的不同作品会分别保留。";
    expect((await b.service.sync()).issues).toMatchObject([{ message, paths: [] }]);
  });

  // In the second case only the title differs, under an equal key. That is reported for the item
  // as a whole, shown as the path `作品`. In both cases `toBe` demands the very same object, so even
  // a rewrite with equal content would fail, and no pack may be uploaded.
  it.each([
    ["the same work", story, []],
    ["another text under the same id", { ...story, title: "别名" }, [{ paths: ["作品"] }]],
  ])("overwrites nothing when this device already has %s", async (_, local, issues) => {
    const { storage, b } = await joinedDevices(story);
    b.add(local);
    expect((await b.sync()).issues).toMatchObject(issues);
    expect(b.items.get(STORY)).toBe(local);
    expect(storage.requested("put", /objects/)).toEqual([]);
  });
});

describe("changes", () => {
  // `dirty` and `remoteDirty` are seen from the device that asks: the same edit is local for its
  // writer and remote for the other. Receipt can be known only through the storage, so even a sync
  // that only downloads has to leave word there for the writer.
  it("shows who has changed what, and who has received it", async () => {
    const { a, b } = await syncedDevices(story);
    a.write(STORY, "2.md", "新的尾声");
    expect((await a.service.status()).items).toMatchObject([{ dirty: true, remoteDirty: false }]);
    await a.sync("upload");
    expect((await b.service.check()).items).toMatchObject([{ dirty: false, remoteDirty: true }]);
    const received = async () =>
      (await a.service.check()).devices.find(({ name }) => name === "乙")?.receivedCurrent;
    expect(await received()).toBe(false);
    await b.sync("download");
    expect(await received()).toBe(true);
  });

  // The logs are emptied after the setup, so that they hold this round alone. One changed text
  // makes one pack, and the receiver must fetch that same path and no other. The sign 二 occurs
  // only in the unchanged first text, so finding it among the hashed texts would mean needless
  // work.
  it("hashes, uploads and downloads only the text that changed", async () => {
    const { storage, a, b } = await syncedDevices(story);
    a.write(STORY, "2.md", "新的尾声");
    a.hashedTexts = [];
    b.hashedTexts = [];
    await a.sync();
    const uploaded = storage.requested("put", /objects/);
    storage.requests = [];
    await b.sync();
    expect(b.read(STORY, "2.md")).toBe("新的尾声");
    expect(uploaded).toHaveLength(1);
    expect(storage.requested("get", /objects/)).toEqual(uploaded);
    expect([...a.hashedTexts, ...b.hashedTexts].filter((text) => text.includes("二"))).toEqual([]);
    // The cache of packs serves an unfinished download; after a complete sync nothing may be left
    // in it.
    expect(b.packs.size).toBe(0);
  });

  // A change of `revision` in the manifest alone isn't a change of the work: not even a commit or
  // a head is written. This needs a request log that is empty once the devices are set up.
  it("writes nothing when only bookkeeping has changed", async () => {
    const { storage, a } = await syncedDevices(story);
    a.write(STORY, "quillmere.json", '{"revision":7}');
    expect((await a.sync()).progress.title).toBe("检查完成，没有需要传输的修改");
    expect(storage.requested("put")).toEqual([]);
  });

  // The two manifests differ from the start, but the works count as equal, so nothing tells the
  // first device about it. Once a real text changes, the manifest has to travel along, or the
  // works would stay different for good.
  it("publishes this device's own bookkeeping after it has joined with an equal work", async () => {
    const { a, b } = await joinedDevices(story);
    b.add(story);
    b.write(STORY, "quillmere.json", '{"revision":7}');
    await b.sync();
    b.write(STORY, "2.md", "新的尾声");
    await b.sync();
    await a.sync();
    expect(a.items.get(STORY)).toEqual(b.items.get(STORY));
  });

  // Three syncs are needed: the first device uploads its line, the second merges and uploads the
  // result, and the first receives it. The middle line 二 stays as it was and separates the two
  // edits.
  it("merges changes of different lines", async () => {
    const { a, b } = await syncedDevices(story);
    a.write(STORY, "1.md", "甲\n二\n三\n");
    b.write(STORY, "1.md", "一\n二\n乙\n");
    for (const device of [a, b, a]) expect((await device.sync()).issues).toEqual([]);
    expect([a, b].map((device) => device.read(STORY, "1.md"))).toEqual(
      Array(2).fill("甲\n二\n乙\n"),
    );
  });

  // Here both devices have published before either saw the other's edit. The first one must go
  // back to the version from before both edits to see that they touch different lines; compared
  // with its own latest version, the other's first line would look like a change back.
  it("merges with a device that synced at the same time, against an earlier baseline", async () => {
    const { storage, a, b } = await syncedDevices(story);
    a.write(STORY, "1.md", "甲\n二\n三\n");
    b.write(STORY, "1.md", "一\n二\n乙\n");
    await syncTogether(storage, b, a);
    expect((await a.sync()).issues).toEqual([]);
    expect(a.read(STORY, "1.md")).toBe("甲\n二\n乙\n");
  });

  // Ten drafts are synced, but the whole metadata, baselines and history together, may name at
  // most four of them. If every sync left a copy, the number would grow with the rounds.
  it("doesn't keep a copy of the work for every sync", async () => {
    const { a } = await syncedDevices(story);
    for (let round = 0; round < 10; round++) {
      a.write(STORY, "2.md", `第 ${round} 稿`);
      await a.sync();
    }
    expect(JSON.stringify(a.metadata).match(/第 \d 稿/g)?.length).toBeLessThanOrEqual(4);
  });

  // A sync in one direction leaves the other side's change waiting. When both sides have changed
  // the work, it stops there, although the edits are in different files and a sync in both
  // directions could merge them.
  it("goes only the way that was asked for, and overwrites neither of two changed sides", async () => {
    const { a, b } = await syncedDevices(story, other);
    a.write(STORY, "2.md", "甲的尾声");
    await a.sync();
    b.write(OTHER, "1.md", "乙的启程");
    expect((await b.sync("upload")).progress.title).toBe("已上传 1 项，已下载 0 项");
    expect(b.items.get(STORY)).toEqual(story);

    b.write(STORY, "1.md", "乙的开头");
    expect((await b.sync("download")).issues).toMatchObject([
      { key: STORY, message: "本机和远端都有修改，请先合并两端修改；本次未覆盖任一端。" },
    ]);
    expect(b.read(STORY, "2.md")).toBe("尾声");
  });

  // Both works are gone from the first device's list, one because it is excluded and one because
  // it can't be read. Were either published as a deletion, the second device would get an issue
  // that asks for confirmation, so its empty list is the proof.
  it("takes neither an excluded nor an unreadable work for a deleted one", async () => {
    const { a, b } = await syncedDevices(story, other);
    const { config } = await a.service.status();
    if (config) await a.service.configure({ ...config, excludedKeys: [STORY] });
    a.items.clear();
    a.unreadable.push({ key: OTHER, title: "归途", message: "读不了" });
    expect((await a.sync()).issues).toMatchObject([{ key: OTHER, reason: "unsupported" }]);
    expect((await b.sync()).issues).toEqual([]);
  });
});

describe("a conflict", () => {
  // The open conflict doesn't hold up an edit of the other work. Yet `lastSuccessAt` stands still,
  // because a run with an unfinished item isn't a full success.
  it("leaves both sides as they are, while other works go on", async () => {
    const { a, b, status } = await inConflict(STORY);
    expect(status.issues).toMatchObject([
      { key: STORY, reason: "conflict", paths: ["1.md"], versions: [{ deviceName: "甲" }] },
    ]);
    b.write(OTHER, "1.md", "再启程");
    const later = await b.sync();
    expect(later.progress.title).toBe("已上传 1 项，已下载 0 项，1 项未完成");
    expect(later.lastSuccessAt).toBe(status.lastSuccessAt);
    await a.sync();
    expect([a.read(STORY, "1.md"), b.read(STORY, "1.md")]).toEqual(["甲写的", "乙写的"]);
    expect(a.read(OTHER, "1.md")).toBe("再启程");
  });

  // The sides are named as the second device sees them: `remote` is the first device's text.
  // Answering for one work leaves the conflict of the other open.
  it.each([
    ["remote", "甲写的", "乙写的"],
    ["local", "乙写的", "甲写的"],
  ] as const)(
    "is settled for the %s side, and the other can be restored",
    async (side, won, lost) => {
      const { a, b } = await inConflict(STORY, OTHER);
      expect((await b.adopt(side, STORY)).issues).toMatchObject([{ key: OTHER }]);
      await a.sync();
      expect([a.read(STORY, "1.md"), b.read(STORY, "1.md")]).toEqual([won, won]);

      // The history entry is on the device whose text was replaced: the second one for `remote`,
      // but the first one for `local`, where its own later sync did the replacing. Restoring makes
      // the old text a new local edit, which then reaches the winner without another conflict.
      const [loser, winner] = side === "remote" ? [b, a] : [a, b];
      const entry = (await loser.service.status()).history.find(({ key }) => key === STORY);
      expect(entry?.description).toBe("同步前的版本");
      const restored = await loser.service.restore(entry?.id ?? "");
      expect(restored.history[0]).toMatchObject({
        description: "恢复历史前的版本",
        canRestore: true,
      });
      await loser.sync();
      await winner.sync();
      expect(winner.read(STORY, "1.md")).toBe(lost);
    },
  );

  // Only `1.md` was changed on both sides, so only there does the answer decide. The first
  // device's `2.md` and the second's new `3.md` have to survive whichever side is taken.
  it.each([
    ["remote", "甲写的"],
    ["local", "乙写的"],
  ] as const)("takes the %s side only where the two collide", async (side, won) => {
    const { a, b } = await syncedDevices(story);
    a.write(STORY, "1.md", "甲写的");
    a.write(STORY, "2.md", "甲的尾声");
    b.write(STORY, "1.md", "乙写的");
    b.write(STORY, "3.md", "乙的番外");
    await a.sync();
    const { issues } = await b.sync();
    expect(issues).toMatchObject([{ message: "两端修改需要确认，其他作品将继续同步。" }]);
    const { progress } = await b.adopt(side, STORY);
    expect(progress.title).toBe("已上传 1 项，已下载 1 项"); // each lacked some of the other's texts
    await a.sync();
    for (const device of [a, b]) {
      const files = { "1.md": won, "2.md": "甲的尾声", "3.md": "乙的番外" };
      expect(device.items.get(STORY)?.files).toMatchObject(files);
    }
  });

  // The check demands that `2.md` and `3.md` are equal, or both absent. The local side has
  // neither. Filling in the other device's `3.md` would give one without the other, so the whole
  // local version is taken instead. The remote side takes all three texts from one device and
  // fits, which is why the message warns about the local choice only.
  it("takes a whole side when the rest doesn't fit to it, and says so before", async () => {
    const { a, b } = await syncedDevices(story);
    b.options.workspace.validate = async ({ files }) => {
      if (files["2.md"] !== files["3.md"]) throw new SyncItemValidationError(["3.md"]);
    };
    for (const path of ["1.md", "2.md", "3.md"]) a.write(STORY, path, "甲写的");
    b.write(STORY, "1.md", "乙写的");
    b.write(STORY, "2.md", null);
    await a.sync();
    const { issues } = await b.sync();
    expect(issues[0]?.message).toBe(
      "两端修改需要确认，其他作品将继续同步。采用本地会换成该端的完整版本，另一端的版本保留在“历史与恢复”中。",
    );
    const { history } = await b.adopt("local", STORY);
    // `toEqual` ignores properties that are undefined, so this line stands for an absent `2.md`;
    // `3.md` must be absent as well.
    expect(b.items.get(STORY)?.files).toEqual({
      ...story.files,
      "1.md": "乙写的",
      "2.md": undefined,
    });
    expect(history[0]?.description).toBe("未采用的版本（甲）");
  });

  // The answer brings a version of its own, neither of the two sides. The token is bound to the
  // state that its card described: after a further edit it is refused and nothing is overwritten.
  // The refusal returns a fresh token, which then works.
  it("takes an answer only for the situation that was shown", async () => {
    const { b, status } = await inConflict(STORY);
    const answer = (token = "") => b.service.sync([{ token, item: story }]);
    b.write(STORY, "2.md", "后来写的");
    const { issues } = await answer(status.issues[0]?.token);
    expect(b.read(STORY, "2.md")).toBe("后来写的");
    expect((await answer(issues[0]?.token)).issues).toEqual([]);
    expect(b.items.get(STORY)).toEqual(story);
  });

  // Every request fails here, so the issues can't be worked out anew. After the restart they must
  // come from what the device has stored.
  it("stays open when the next sync fails", async () => {
    const { storage, b, status } = await inConflict(STORY);
    storage.before = () => Promise.reject(new Error(OFFLINE));
    await expect(b.sync()).rejects.toThrow(OFFLINE);
    expect((await b.restart().status()).issues).toEqual(status.issues);
  });

  // The first adoption has already replaced the local text when publishing fails. The second
  // device wrote the same words in both works, so two entries mean one kept for each work, and the
  // later syncs have dropped neither.
  it("keeps the replaced text restorable when its adoption broke off", async () => {
    const { storage, b } = await inConflict(STORY, OTHER);
    failPublishing(storage);
    await expect(b.adopt("remote", STORY)).rejects.toThrow(OFFLINE);
    storage.before = () => {};
    await b.adopt("remote", OTHER);
    await b.sync();
    const kept = b.metadata?.history.map(({ item }) => item?.files["1.md"]);
    expect(kept?.filter((text) => text === "乙写的")).toHaveLength(2);
  });

  // The third device has no version of its own, and the two that it finds exclude each other.
  // Whichever it takes, all three devices must end up equal, and both texts must be in its
  // history, since one of them is given up everywhere.
  it("between two others is settled by a device that lacks the work", async () => {
    const { storage, a, b } = await syncedDevices(story);
    a.write(STORY, "1.md", "甲写的");
    b.write(STORY, "1.md", "乙写的");
    await syncTogether(storage, b, a);
    const fresh = await new SyncDevice("丙", storage).join();
    expect((await fresh.sync()).issues).toMatchObject([{ key: STORY, reason: "conflict" }]);
    expect((await fresh.adopt("remote", STORY)).issues).toEqual([]);
    for (const device of [a, b]) expect((await device.sync()).issues).toEqual([]);
    for (const device of [a, b]) expect(device.items).toEqual(fresh.items);
    const kept = fresh.metadata?.history.map(({ item }) => item?.files["1.md"]);
    expect(kept?.sort()).toEqual(["乙写的", "甲写的"]);
  });

  // Each side holds a work that the other lacks. Taking the empty side must not be read as a wish
  // to delete, so both answers are refused with a hint at what is possible.
  it("refuses to adopt a side that has no version", async () => {
    const { b } = await joinedDevices(story);
    b.add(other);
    expect((await b.adopt("local", STORY)).issues).toMatchObject([
      { message: "本机没有可采用的版本，未将缺失内容作为删除同步。" },
    ]);
    expect((await b.adopt("remote", OTHER)).issues[1]?.message).toBe(
      "远端没有可采用的版本，请先在另一端上传后重试。",
    );
  });
});

describe("an answer", () => {
  type Change = (devices: { a: SyncDevice; b: SyncDevice }) => unknown;

  // Each row changes something that the answer would affect after its card was shown. Rows for
  // `remote` end in a loss on the second device, the row for `local` in a loss on the first.
  it.each<[string, "remote" | "local", Change]>([
    ["the work has been deleted there", "remote", ({ a }) => a.items.delete(STORY)],
    ["another text has been deleted there", "remote", ({ a }) => a.write(STORY, "2.md", null)],
    ["the text has changed further here", "remote", ({ b }) => b.write(STORY, "1.md", "乙改定")],
    ["the text has changed further there", "local", ({ a }) => a.write(STORY, "1.md", "甲改定")],
  ])("is asked for again when %s since its card", async (_, side, change) => {
    const { a, b } = await inConflict(STORY);
    change({ a, b });
    await a.sync();
    const before = [b.items.get(STORY), a.items.get(STORY)];
    // A mere check learns the new state but shows no card for it. The following answer still
    // belongs to the old card, and must be refused without changing either side.
    await b.service.check();
    const { issues } = await b.adopt(side, STORY);
    expect(issues).toMatchObject([{ key: STORY, message: expect.stringContaining("再选一次") }]);
    await a.sync();
    expect([b.items.get(STORY), a.items.get(STORY)]).toEqual(before);

    expect((await b.adopt(side, STORY)).issues).toEqual([]);
    await a.sync();
    expect(a.items.get(STORY)).toEqual(b.items.get(STORY));
    // `before` holds the second device's work first and the first device's second, hence index 1
    // for `remote` and 0 for `local`. When the work was deleted, both sides of this comparison are
    // undefined.
    expect(b.read(STORY, "1.md")).toBe(before[side === "remote" ? 1 : 0]?.files["1.md"]);
  });

  // The texts changed since the card are `2.md` on one side and `3.md` on the other. The question
  // was about `1.md` alone and hasn't changed, so asking again would be pointless.
  it("holds when only other texts have changed since", async () => {
    const { a, b } = await inConflict(STORY);
    a.write(STORY, "2.md", "甲的尾声");
    b.write(STORY, "3.md", "乙的番外");
    await a.sync();
    expect((await b.adopt("remote", STORY)).issues).toEqual([]);
    const files = { "1.md": "甲写的", "2.md": "甲的尾声", "3.md": "乙的番外" };
    expect(b.items.get(STORY)?.files).toMatchObject(files);
  });

  // The check reveals that both have edited the work, but no sync has raised an issue yet. When
  // the deletion arrives afterwards, `remote` would mean something the author never saw. Each
  // device writes its own name, so the last line expects the second device's text.
  it("for an edit that was shown without a card deletes nothing", async () => {
    const { a, b } = await syncedDevices(story);
    for (const device of [a, b]) device.write(STORY, "1.md", device.name);
    await a.sync();
    await b.service.check();
    a.items.delete(STORY);
    await a.sync();
    expect((await b.adopt("remote", STORY)).issues).toMatchObject([{ key: STORY }]);
    expect(b.read(STORY, "1.md")).toBe("乙");
  });

  // Neither card mentions a deletion: the library consists of its manifest alone, and the other
  // card tells of a failed check. The deletion follows later, so the first answer may only bring
  // up a new card, and the second one applies it.
  it.each<[string, SyncItem, (b: SyncDevice) => unknown, (a: SyncDevice) => unknown]>([
    [
      "an edit of all that it has",
      library,
      (b) => b.write(LIBRARY, "quillmere.json", '{"title":"乙"}'),
      (a) => a.write(LIBRARY, "quillmere.json", '{"title":"甲"}'),
    ],
    ["a failed upload", story, (b) => b.write(STORY, "1.md", "乙写的"), () => {}],
  ])("to a card about %s deletes no item", async (_, item, editHere, editThere) => {
    const { a, b } = await syncedDevices(item);
    const key = syncKey(item);
    editThere(a);
    await a.sync();
    editHere(b);
    const { validate } = b.options.workspace;
    // The check fails only while the card is being made. It works again before the answer, so the
    // refusal below comes from the outdated card and not from the check.
    if (item === story) b.options.workspace.validate = () => Promise.reject(new Error(OFFLINE));
    expect((await b.sync()).issues).toMatchObject([{ key }]);
    b.options.workspace.validate = validate;
    a.items.delete(key);
    await a.sync();
    expect((await b.adopt("remote", key)).issues).toMatchObject([{ key }]);
    expect(b.items.has(key)).toBe(true);
    expect((await b.adopt("remote", key)).issues).toEqual([]);
    expect(b.items.has(key)).toBe(false);
  });

  // The failed upload leaves an open issue though nobody else has touched the work. There is then
  // no rival version to choose, and even `remote` must not roll the edit back to what the storage
  // has.
  it.each(["remote", "local"] as const)(
    "for the %s side uploads what nobody else has changed",
    async (side) => {
      const { storage, a, b } = await syncedDevices(story);
      b.write(STORY, "1.md", "乙写的");
      storage.before = ({ method }) => {
        if (method === "put") throw new Error(OFFLINE);
      };
      await b.sync().catch(() => {});
      storage.before = () => {};
      expect((await b.adopt(side, STORY)).issues).toEqual([]);
      await a.sync();
      for (const device of [a, b]) expect(device.read(STORY, "1.md")).toBe("乙写的");
    },
  );
});

describe("a deletion", () => {
  // Removing a work lists all of its files, the manifest included, and removing a file lists just
  // that one. The newest history entry after the confirmation is the version from before, so
  // restoring it brings everything back.
  it.each([
    ["a work", (a: SyncDevice) => a.items.delete(STORY), ["1.md", "2.md", "quillmere.json"]],
    ["a file", (a: SyncDevice) => a.write(STORY, "2.md", null), ["2.md"]],
  ])("of %s is applied only once the author confirms it", async (_, remove, paths) => {
    const { a, b } = await syncedDevices(story);
    remove(a);
    await a.sync();
    const message = "另一端删除了内容，请确认后应用。";
    expect((await b.sync()).issues).toMatchObject([{ reason: "delete", message, paths }]);
    expect(b.items.get(STORY)).toEqual(story);
    const { history } = await b.adopt("remote", STORY);
    expect(b.items.get(STORY)).toEqual(a.items.get(STORY));
    await b.service.restore(history[0]?.id ?? "");
    expect(b.items.get(STORY)).toEqual(story);
  });

  // The check refuses every version without `2.md`, and the kind of error decides which advice is
  // shown. A failed confirmation must not use up the question: the next sync asks about the
  // deletion again, and the local side can then bring the file back on both devices.
  it.each([
    [
      "lacks a file",
      new SyncItemValidationError(["2.md"]),
      "作品缺少索引引用的文件，请在来源设备更新应用并重新上传。",
    ],
    [
      "comes from a newer app",
      new SchemaValidationError([]),
      "远端版本包含当前手机版本不支持的字段，请更新手机 App 后重试。",
    ],
  ])("that %s is refused with its reason, and can be turned down", async (_, refusal, message) => {
    const { a, b } = await syncedDevices(story);
    b.options.workspace.validate = async ({ files }) => {
      if (files["2.md"] === undefined) throw refusal;
    };
    a.write(STORY, "2.md", null);
    await a.sync();
    await b.sync();
    expect((await b.adopt("remote", STORY)).issues).toMatchObject([{ reason: "failed", message }]);
    expect(b.items.get(STORY)).toEqual(story);
    expect((await b.sync()).issues).toMatchObject([{ reason: "delete" }]);
    expect((await b.adopt("local", STORY)).issues).toEqual([]);
    await a.sync();
    expect(a.items.get(STORY)).toEqual(story);
  });

  // Three different files are affected: one deleted, one added beside it, and one edited on the
  // other device. The answer covers only `2.md`; the other two changes are merged for either side.
  // Comparing the complete set of files also rules out leftovers.
  it.each(["remote", "local"] as const)(
    "of a file, answered for the %s side, takes no text written elsewhere with it",
    async (side) => {
      const { a, b } = await syncedDevices(story);
      a.write(STORY, "2.md", null);
      a.write(STORY, "3.md", "甲写的");
      b.write(STORY, "1.md", "乙写的");
      await a.sync();
      expect((await b.sync()).issues).toMatchObject([{ reason: "delete", paths: ["2.md"] }]);
      await b.adopt(side, STORY);
      await a.sync();
      const { "2.md": ending, "quillmere.json": manifest = "" } = story.files;
      const files = { "quillmere.json": manifest, "1.md": "乙写的", "3.md": "甲写的" };
      for (const device of [a, b]) {
        expect(device.items.get(STORY)?.files).toEqual(
          side === "remote" ? files : { ...files, "2.md": ending },
        );
      }
    },
  );

  // The storage holds two versions side by side: one without `2.md`, one with a new `1.md`. The
  // third device still has the old work. Its confirmation must apply the deletion and take the new
  // text, not just pick one of the two versions.
  it("is confirmed together with what a third device has written meanwhile", async () => {
    const { storage, a, b } = await syncedDevices(story);
    const third = await new SyncDevice("丙", storage).join();
    await third.sync();
    a.write(STORY, "2.md", null);
    b.write(STORY, "1.md", "乙写的");
    await syncTogether(storage, b, a);
    expect((await third.sync()).issues).toMatchObject([{ reason: "delete", paths: ["2.md"] }]);
    expect((await third.adopt("remote", STORY)).issues).toEqual([]);
    expect(third.items.get(STORY)?.files).toEqual({ "quillmere.json": "{}", "1.md": "乙写的" });
  });

  // One device deletes the work, another edits `1.md` and the third edits `2.md`. The local side
  // here means keeping the work, and not the third device's exact version: the edit of `1.md` is
  // merged in, and the deleting device gets the work back.
  it("is turned down by the local side, which keeps what a third device has written", async () => {
    const { storage, a, b } = await syncedDevices(story);
    const third = await new SyncDevice("丙", storage).join();
    await third.sync();
    a.items.delete(STORY);
    b.write(STORY, "1.md", "乙写的");
    await syncTogether(storage, b, a);
    third.write(STORY, "2.md", "丙的尾声");
    expect((await third.sync()).issues).toMatchObject([{ key: STORY }]);
    expect((await third.adopt("local", STORY)).issues).toEqual([]);
    for (const device of [a, b]) expect((await device.sync()).issues).toEqual([]);
    for (const device of [a, b, third]) {
      expect(device.items.get(STORY)?.files).toMatchObject({
        "1.md": "乙写的",
        "2.md": "丙的尾声",
      });
    }
  });

  // The device that syncs second is the one that notices, so both orders are tried with new
  // devices. As the whole work is at stake, the path is `作品` and not the edited file.
  it("collides with a change on the other device, whichever syncs first", async () => {
    for (const deleterFirst of [true, false]) {
      const { a, b } = await syncedDevices(story);
      a.items.delete(STORY);
      b.write(STORY, "2.md", "还在写");
      await (deleterFirst ? a : b).sync();
      const { issues } = await (deleterFirst ? b : a).sync();
      expect(issues).toMatchObject([{ reason: "conflict", paths: ["作品"] }]);
      expect(b.read(STORY, "2.md")).toBe("还在写");
    }
  });
});

describe("the history", () => {
  const textsIn = (device: SyncDevice) =>
    device.metadata?.history.map(({ item }) => item?.files["1.md"]);
  // Finds an entry by the first text of its work, so the drafts in these tests need distinct
  // wording.
  const restore = async (device: SyncDevice, text: string) => {
    const entry = device.metadata?.history.find(({ item }) => item?.files["1.md"] === text);
    await device.service.restore(entry?.id ?? "");
  };

  it("keeps what was never uploaded until it is", async () => {
    const { a, b } = await syncedDevices(story);
    b.write(STORY, "1.md", "第二稿");
    // This round puts the first version into the first device's history, where the loop below
    // finds it to restore.
    await b.sync();
    await a.sync();
    const original = story.files["1.md"] ?? "";
    // Each draft is pushed aside by a restore before any sync, so the history has the only copy.
    // The ordinary thinning out by later syncs must not reach these two.
    for (const draft of ["未上传的甲稿", "未上传的乙稿"]) {
      a.write(STORY, "1.md", draft);
      await restore(a, original);
    }
    for (const text of ["第三稿", "第四稿"]) {
      a.write(STORY, "1.md", text);
      await a.sync();
      expect(textsIn(a)).toEqual(expect.arrayContaining(["未上传的甲稿", "未上传的乙稿"]));
    }
    await restore(a, "未上传的甲稿");
    // The restored draft is continued and then uploaded, so its content has left the device and
    // the entry may go; the other draft still exists nowhere else. `toContain` compares whole
    // entries, so the longer text would not count as the draft.
    a.write(STORY, "1.md", "未上传的甲稿，又写了一句");
    await a.sync();
    a.write(STORY, "1.md", "第五稿");
    await a.sync();
    expect(textsIn(a)).toContain("未上传的乙稿");
    expect(textsIn(a)).not.toContain("未上传的甲稿");
  });

  // The three later uploads would push out an ordinary entry. The text that lost the conflict is
  // no longer anyone's current version, so it must outlast them.
  it.each(["remote", "local"] as const)(
    "keeps the text that was given up by adopting the %s side",
    async (side) => {
      const { b } = await inConflict(STORY);
      await b.adopt(side, STORY);
      for (const text of ["二稿", "三稿", "四稿"]) {
        b.write(STORY, "1.md", text);
        await b.sync();
      }
      expect(textsIn(b)).toContain(side === "remote" ? "乙写的" : "甲写的");
    },
  );

  // The received version is already in place when publishing fails, and the typing starts from
  // there. The entry of the version before it must not be taken for a leftover of the failed
  // attempt and dropped.
  it("keeps what a sync replaced that broke off, also after more typing", async () => {
    const { storage, a, b } = await syncedDevices(story);
    a.write(STORY, "1.md", "");
    await a.sync();
    await breakOffSync(storage, b);
    b.write(STORY, "1.md", "字");
    await b.sync();
    await b.adopt("local", STORY);
    expect(textsIn(b)).toContain(story.files["1.md"]);
  });
});

describe("bound libraries", () => {
  // The setup names the work first, yet the library comes first in the receiver's map, which keeps
  // the order of insertion. Removal goes the other way: the library can't go while the work still
  // refers to it, but both may be confirmed in one answer.
  it("arrive before their work, and are removed only after it", async () => {
    const { a, b } = await syncedDevices(bound, library);
    expect([...b.items.keys()]).toEqual([LIBRARY, STORY]);
    a.items.clear();
    await a.sync();
    expect((await b.adopt("remote", LIBRARY)).issues[0]?.message).toBe(
      "此资料仍被作品「雪夜」引用，请先解除引用，或将引用方一并确认同步删除。",
    );
    expect((await b.adopt("remote", LIBRARY, STORY)).issues).toEqual([]);
    expect(b.items.size).toBe(0);
  });

  // The group names one library that gets deleted and one that never existed. Neither may block it
  // as a missing library blocks a work; both names are taken out of the manifest instead. The
  // second sync would show an issue that the first had left behind.
  it("leave a group when they are gone, as the author can't take them out", async () => {
    const group = syncItem("skill-group", "组", {}, { members: { style: "文风", other: "无" } });
    const { a, b } = await syncedDevices(library);
    a.add(group);
    for (const device of [a, b]) expect((await device.sync()).issues).toEqual([]);
    a.items.delete(LIBRARY); // and the group, which could not be read then, still names it
    a.write("skill-group:组", "quillmere.json", group.files["quillmere.json"] ?? "");
    for (const device of [a, a]) await device.sync();
    expect(a.metadata?.pendingIssues).toEqual([]);
    expect(JSON.parse(a.read("skill-group:组", "quillmere.json") ?? "")).toEqual({ members: {} });
  });

  it("hold back a work when they are missing", async () => {
    const { a } = await joinedDevices(bound);
    expect((await a.service.status()).issues).toMatchObject([
      { key: STORY, reason: "unsupported", message: expect.stringContaining("资料库已被删除") },
    ]);
  });

  // Three causes call for three pieces of advice. The library was deleted, so it has to be
  // unticked; this device has excluded it, so it has to be included; or the source never uploaded
  // it, so the source has to act.
  it("are told apart by what the author can do: untick a deleted one, or fetch the other", async () => {
    const { a } = await syncedDevices(bound, library);
    a.items.delete(LIBRARY);
    a.write(STORY, "1.md", "甲写的");
    const { issues } = await a.sync();
    expect(issues.find(({ key }) => key === STORY)?.message).toBe(
      "此作品绑定的资料库已被删除。请打开作品菜单的“资料绑定”，取消勾选不可用的库并保存，然后重新同步。",
    );
    a.write(STORY, "quillmere.json", "{}");
    for (const device of [a, a]) await device.sync();
    expect(a.metadata?.pendingIssues).toEqual([]);

    const { b: other } = await joinedDevices(bound, library);
    const { config } = await other.service.status();
    if (config) await other.service.configure({ ...config, excludedKeys: [LIBRARY] });
    expect((await other.sync()).issues).toMatchObject([
      { message: "绑定的资料尚未就绪，请加入对应资料库并处理其同步事项。", paths: [LIBRARY] },
    ]);

    // The source has the library itself, so it sees no problem in uploading the work alone. Only
    // the receiver notices the gap, and its message therefore points to the other device.
    const { a: source, b: target } = await joinedDevices();
    source.add(bound, library);
    const { config: all } = await source.service.status();
    if (all) await source.service.configure({ ...all, excludedKeys: [LIBRARY] });
    expect((await source.sync()).issues).toEqual([]);
    expect((await target.sync()).issues).toMatchObject([
      {
        message:
          "此作品绑定的资料库还没有上传。请在来源设备的“同步范围”中打开该资料库并上传，然后重新同步。",
      },
    ]);
  });
});

describe("a write that fails", () => {
  // The hook types before each request, which is after the sync has read the work. The download
  // may then not replace it. The next sync starts from the typed text and merges it with the other
  // device's change in `2.md`.
  it("doesn't overwrite text that was typed during the sync", async () => {
    const { storage, a, b } = await syncedDevices(story);
    a.write(STORY, "2.md", "甲的尾声");
    await a.sync();
    storage.before = () => b.write(STORY, "1.md", "刚写的");
    expect((await b.sync()).issues).toMatchObject([{ message: "正文已发生新修改，请重新同步。" }]);
    storage.before = () => {};
    await b.sync();
    expect(b.items.get(STORY)?.files).toMatchObject({ "1.md": "刚写的", "2.md": "甲的尾声" });
  });

  // Storing metadata fails just when its newest history entry is the text about to be replaced.
  // Since the text is still there afterwards, the copy must be stored before the work is
  // overwritten.
  it("doesn't begin unless the replaced version is stored", async () => {
    const { b } = await inConflict(STORY);
    const { write } = b.options.metadata;
    b.options.metadata.write = (metadata) =>
      metadata.history[0]?.item?.files["1.md"] === "乙写的"
        ? Promise.reject(new Error("The device is full."))
        : write(metadata);
    expect((await b.adopt("remote", STORY)).issues).toMatchObject([{ reason: "failed" }]);
    expect(b.read(STORY, "1.md")).toBe("乙写的");
  });

  // The write succeeds and only then reports an error, so the old text is really gone. The history
  // entry has to stay, although the work counts as failed.
  it("keeps the replaced version in the history when it has landed all the same", async () => {
    const { a, b } = await syncedDevices(story);
    b.write(STORY, "1.md", "乙写的");
    await b.sync();
    await a.sync();
    a.write(STORY, "1.md", "甲写的");
    await a.sync();
    const { apply } = b.options.workspace;
    b.options.workspace.apply = (...change) =>
      apply(...change).then(() => Promise.reject(new Error("disk")));
    expect((await b.sync()).issues).toMatchObject([{ reason: "failed" }]);
    expect(b.metadata?.history.map(({ item }) => item?.files["1.md"])).toContain("乙写的");
  });

  it("is an issue of that work alone", async () => {
    const { b } = await joinedDevices(story, other);
    b.options.workspace.validate = async ({ id }) => {
      if (id === "雪夜") throw new SyncItemValidationError(["3.md"]);
    };
    expect((await b.sync()).issues).toMatchObject([{ key: STORY, paths: ["3.md"] }]);
    expect([...b.items.keys()]).toEqual([OTHER]);
  });

  // Once `apply` has failed, undoing or finishing it fails too. The state of the work is then
  // unknown, so this isn't an issue of one work: the run ends with its own error and publishes
  // nothing that could be half written.
  it("stops the run when it is left half done", async () => {
    const { storage, b } = await joinedDevices(story, other);
    b.options.workspace.apply = async () => {
      b.options.workspace.recover = () => Promise.reject(new Error("disk"));
      throw new Error("disk");
    };
    await expect(b.sync()).rejects.toThrow(SyncPendingWriteError);
    expect((await b.service.status()).issues).toMatchObject([{ reason: "failed" }]);
    expect(storage.requested("put")).toEqual([]);
  });
});

describe("a storage that has changed behind the devices", () => {
  // The space's own record is kept, so the space can still be found. The sync that only downloads
  // must not take the empty storage for deletions. The full syncs after it fill the storage from
  // the devices, and a newcomer proves that it is complete.
  it("is filled again when it has lost all commits and packs", async () => {
    const { storage, a, b } = await syncedDevices(story, other);
    for (const path of storage.paths(/devices|objects/)) storage.files.delete(path);
    a.write(STORY, "2.md", "新的尾声");
    await a.sync("download");
    for (const device of [a, b, a]) expect((await device.sync()).issues).toEqual([]);
    const fresh = await new SyncDevice("丙", storage).join();
    expect((await fresh.sync()).issues).toEqual([]);
    for (const device of [b, fresh]) expect(device.items).toEqual(a.items);
  });

  // A newcomer can receive neither work. The second device has an older text and can't read the
  // newer one, so it gets a conflict instead of publishing the old text over it. The sync of the
  // first device uploads the texts again, and then all issues clear by themselves.
  it.each([
    ["lost", null],
    ["damaged", "\0\0"],
  ])("gets the texts of a %s pack again from a device that has them", async (_, damage) => {
    const { storage, a, b } = await syncedDevices(story, other);
    a.write(STORY, "1.md", "甲写的");
    await a.sync();
    for (const path of storage.paths(/objects/)) {
      if (damage === null) storage.files.delete(path);
      else storage.files.set(path, damage);
    }
    const fresh = await new SyncDevice("丙", storage).join();
    expect((await fresh.sync()).issues).toMatchObject([{ reason: "failed" }, { reason: "failed" }]);
    expect((await b.sync()).issues).toMatchObject([{ key: STORY, reason: "conflict" }]);
    for (const device of [a, fresh, b, a]) await device.sync();
    for (const device of [fresh, b]) expect(device.items).toEqual(a.items);
    expect([a, b, fresh].flatMap(({ metadata }) => metadata?.pendingIssues)).toEqual([]);
    // After the repair no pack may be fetched again: a device that kept retrying would show up
    // here.
    storage.requests = [];
    await a.sync();
    expect(storage.requested("get", /objects/)).toEqual([]);
  });

  // The packs vanish in the first round and the commits in the second, and a check alone must
  // notice both. The other device syncs during each loss without having the work, so its own
  // commits can't stand in for it.
  it("shows what it has lost as waiting for upload on the device that has it", async () => {
    const { storage, a } = await joinedDevices(story);
    const fresh = await new SyncDevice("丙", storage).join();
    const isWaiting = async () => (await a.service.check()).items[0]?.dirty;
    for (const lost of [/objects/, /devices/]) {
      expect(await isWaiting()).toBe(false);
      for (const path of storage.paths(lost)) storage.files.delete(path);
      await fresh.sync();
      expect(await isWaiting()).toBe(true);
      expect((await a.sync("upload")).progress.title).toBe("已上传 1 项，已下载 0 项");
    }
    await fresh.sync();
    expect(fresh.items).toEqual(a.items);
  });

  // The head stays and names a commit that is gone or no longer matches its hash. Such a commit is
  // passed over and the device counts as having none; an error here would stop all others. A
  // commit with the right hash but strange content would raise one.
  it.each(["lost", "damaged"])("goes on when a device's only commit is %s", async (fault) => {
    const { storage, a, b } = await syncedDevices(story);
    const third = await new SyncDevice("丙", storage).join();
    third.add(other);
    await third.sync();
    const folder = `devices/${third.metadata?.deviceId}/commits/`;
    for (const path of storage.paths(new RegExp(folder))) {
      if (fault === "lost") storage.files.delete(path);
      else storage.files.set(path, "{}");
    }
    a.write(STORY, "1.md", "甲写的");
    for (const device of [a, b]) expect((await device.sync()).issues).toEqual([]);
    expect(b.read(STORY, "1.md")).toBe("甲写的");
    for (const device of [third, a, b]) expect((await device.sync()).issues).toEqual([]);
    for (const device of [b, third]) expect(device.items).toEqual(a.items);
    expect(a.items.has(OTHER)).toBe(true);
  });

  it("takes the local side for a lost pack whose device is gone", async () => {
    const { storage, a, b } = await syncedDevices(story);
    const known = storage.paths(/objects/);
    a.write(STORY, "1.md", "甲写的");
    await a.sync();
    // Only the packs that came with the edit are removed, and the first device never syncs again,
    // so its text can't be recovered. The remote side must therefore stay refused, while the local
    // one clears the issue and leaves a storage that a newcomer can read completely.
    for (const path of storage.paths(/objects/))
      if (!known.includes(path)) storage.files.delete(path);
    await b.sync();
    expect((await b.adopt("remote", STORY)).issues).toMatchObject([{ key: STORY }]);
    expect((await b.adopt("local", STORY)).issues).toEqual([]);
    const fresh = await new SyncDevice("丙", storage).join();
    expect((await fresh.sync()).issues).toEqual([]);
    expect(fresh.items.get(STORY)).toEqual(story);
  });

  // The first commit arrives, but its head is held back and written over the newer head later. The
  // second device then builds on the older text. The first device must notice that this version
  // lacks its line 甲二 and merge, not take it as the newest state.
  it("loses no text to an earlier head that arrives late", async () => {
    const { storage, a, b } = await syncedDevices(story);
    a.write(STORY, "1.md", "一\n二\n三\n甲一\n");
    let late = () => {};
    storage.before = ({ method, path, text = "" }) => {
      if (method !== "put" || !path.endsWith("head.json")) return;
      late = () => void storage.files.set(path, text);
      throw new Error(OFFLINE);
    };
    await a.sync().catch(() => {});
    storage.before = () => {};
    a.write(STORY, "1.md", "一\n二\n三\n甲一\n甲二\n");
    await a.sync();
    late();
    b.write(STORY, "2.md", "乙");
    await b.sync();
    await a.sync();
    expect(a.read(STORY, "1.md")).toContain("甲二");
    await b.sync();
    expect(b.read(STORY, "1.md")).toContain("甲二");
  });

  // While the head is held back, the device also fails to store its metadata, as if it were
  // killed. It forgets the clock that it has used and gives the same one to the next version. When
  // the old head lands, two different texts have equal clocks, and only a comparison of content
  // reveals the conflict.
  it.each([
    ["local", "定稿"],
    ["remote", "初稿"],
  ] as const)(
    "lets the %s side settle two versions that a late commit has put under one clock",
    async (side, won) => {
      const { storage, a, b } = await syncedDevices(story);
      const { write } = a.options.metadata;
      let deliver = () => {};
      storage.before = ({ method, path, text = "" }) => {
        if (method !== "put" || !path.endsWith("head.json")) return;
        deliver = () => storage.files.set(path, text);
        a.options.metadata.write = async () => Promise.reject(new Error("killed"));
        throw new Error(OFFLINE);
      };
      a.write(STORY, "1.md", "初稿");
      await expect(a.sync()).rejects.toThrow(OFFLINE);
      storage.before = () => {};
      a.options.metadata.write = write;
      a.write(STORY, "1.md", "定稿");
      await a.sync();
      deliver();
      await b.sync();
      expect((await a.sync()).issues).toMatchObject([{ reason: "conflict" }]);
      expect((await a.adopt(side, STORY)).issues).toEqual([]);
      await b.sync();
      for (const device of [a, b]) expect(device.read(STORY, "1.md")).toBe(won);
    },
  );
});

describe("a sync that breaks off", () => {
  // Runs just before the chosen request and may store something first. `text` is there for uploads
  // only.
  type Break = (
    storage: MemorySyncStorage,
    device: SyncDevice,
    path: string,
    text?: string,
  ) => void;
  const refuse: Break = () => {
    throw new Error(OFFLINE);
  };
  // Stores the leading share of an upload's bytes and then fails: with 0.5, ten bytes leave five.
  // The cut may fall inside a character, as a real one can. With a share of 1 the file is complete
  // and only the answer is lost. Other requests simply fail.
  const keeping =
    (share: number): Break =>
    (storage, device, path, text) => {
      if (text !== undefined) {
        const bytes = Buffer.from(text);
        storage.files.set(path, bytes.subarray(0, Math.floor(bytes.length * share)).toString());
      }
      refuse(storage, device, path);
    };

  it.each<[string, Break]>([
    ["fails", refuse],
    ["leaves an empty file", keeping(0)],
    ["leaves half a file", keeping(0.5)],
    ["arrives, but its answer is lost", keeping(1)],
    ["is cancelled", (_, device) => device.service.cancel()],
  ])("is completed by the next, whichever request %s", async (_, breakOff) => {
    for (const prepare of [joinedDevices, syncedDevices]) {
      // Each round breaks the request at `position`, with new devices. The loop ends with the
      // first round whose sync needs no more than `position` requests: for a sync of twelve,
      // rounds 0 to 11 break and round 12 runs through. The number of requests needn't be known.
      for (let position = 0, isBroken = true; isBroken; position++) {
        const { storage, a, b } = await prepare(story);
        a.write(STORY, "1.md", "甲\n二\n三\n");
        await a.sync();
        b.add(other);
        const isSynced = b.items.has(STORY);
        if (isSynced) b.write(STORY, "1.md", "一\n二\n乙\n");
        let count = 0;
        storage.before = ({ path, text }) => {
          if (count++ === position) breakOff(storage, b, path, text);
        };
        // The sync may resolve despite the break, but if it rejects, it must be with the injected
        // message.
        await b.sync().catch((failure: Error) => expect(failure.message).toBe(OFFLINE));
        isBroken = count > position;
        storage.before = () => {};

        b.restart();
        // Three syncs let a remainder travel both ways. The newcomer afterwards has only the
        // storage to go by, so it would miss whatever the devices merely believe to be uploaded.
        for (const device of [a, b, a]) expect((await device.sync()).issues).toEqual([]);
        const fresh = await new SyncDevice("丙", storage).join();
        await fresh.sync();
        for (const device of [a, b, fresh]) {
          expect(device.read(STORY, "1.md")).toBe(isSynced ? "甲\n二\n乙\n" : "甲\n二\n三\n");
          expect(device.items.get(OTHER)).toEqual(other);
        }
      }
    }
  });

  it("gets through a host's limit on requests in several attempts", async () => {
    const LIMITED = "网盘请求过于频繁，请稍后重试。";
    // Twenty texts of 300,000 characters, six million in all, are too much for the permitted
    // requests of one attempt. Each begins with its number, so no two are equal and none can be
    // left out as a duplicate.
    const chapters = Array.from({ length: 20 }, (_, n) => [`${n}.md`, String(n).padEnd(300_000)]);
    const novel = syncItem("long-book", "长河", Object.fromEntries(chapters));
    const { storage, b } = await joinedDevices(novel);
    storage.before = () => {
      if (storage.requests.length >= 12) throw new Error(LIMITED);
    };
    await expect(b.sync()).rejects.toThrow(LIMITED);
    expect((await b.service.status()).issues).toMatchObject([{ message: LIMITED }]);
    // Packs received before the limit are cached on the device. One is spoiled here: the next
    // attempt has to notice that and download it again, not use it or fail on it.
    const [damaged = ""] = b.packs.keys();
    b.packs.set(damaged, "{}");

    // Each attempt starts with a new allowance and a restarted device, so progress can be carried
    // over only by what is stored. Reaching the limit is the one failure allowed, and an attempt
    // after completion has no harm to do.
    for (let attempt = 0; attempt < 4; attempt++) {
      storage.requests = [];
      await b
        .restart()
        .sync()
        .catch((failure: Error) => expect(failure.message).toBe(LIMITED));
    }
    expect(b.items.get("long-book:长河")).toEqual(novel);
    expect(b.packs.size).toBe(0);
  });

  // The work is received and replaced nothing, yet each attempt prepares to publish it again.
  // Entries can lack an item, so only those that hold a copy are counted.
  it("adds no copy of a work to the history with each attempt", async () => {
    const { storage, b } = await joinedDevices(story);
    failPublishing(storage);
    for (let attempt = 0; attempt < 3; attempt++) await expect(b.sync()).rejects.toThrow(OFFLINE);
    expect(b.metadata?.history.filter(({ item }) => item)).toHaveLength(1);
  });

  // The work is absent from the list and reported as unreadable. The device then can't compare the
  // kept version with the current text, and must not conclude that the entry is superfluous.
  it("keeps the version that it replaced, also while the work cannot be read", async () => {
    const { storage, b } = await inConflict(STORY);
    failPublishing(storage);
    await expect(b.adopt("remote", STORY)).rejects.toThrow(OFFLINE);
    storage.before = () => {};
    b.items.delete(STORY);
    b.unreadable.push({ key: STORY, title: "雪夜", message: "不可读" });
    await b.sync();
    expect(b.metadata?.history.map(({ item }) => item?.files["1.md"])).toContain("乙写的");
  });

  // The second device has the first one's text but never published that it had received it. The
  // typing must count as a successor of that text. Measured against the older baseline, both sides
  // would seem to have changed the same line.
  it("doesn't take what is then typed into a received text for a conflict", async () => {
    const { storage, a, b } = await syncedDevices(story);
    a.write(STORY, "1.md", "甲写的");
    await a.sync();
    await breakOffSync(storage, b);
    b.write(STORY, "1.md", "甲写的，乙接着写");
    for (const device of [b, a]) expect((await device.sync()).issues).toEqual([]);
    for (const device of [a, b]) expect(device.read(STORY, "1.md")).toBe("甲写的，乙接着写");
  });

  // The other device publishes an edit of the same text, so the next sync of the first ends in a
  // conflict and still doesn't upload. The entry must keep saying that the change is prepared.
  it("calls a change uploaded only once it is", async () => {
    const { storage, a, b } = await syncedDevices(story);
    const descriptionOf = () =>
      a.metadata?.history.find(({ item }) => item?.files["1.md"] === "甲写的")?.description;
    a.write(STORY, "1.md", "甲写的");
    await breakOffSync(storage, a);
    b.write(STORY, "1.md", "乙写的");
    await b.sync();
    await a.sync();
    expect(descriptionOf()).toBe("已准备上传本机修改");
  });

  // Reading, writing and clearing out the cache all fail. It only spares repeated downloads, so
  // the sync has to complete without it.
  it("doesn't depend on the cache of packs", async () => {
    const { b } = await joinedDevices(story);
    const fail = () => Promise.reject(new Error("The device is full."));
    Object.assign(b.options.packs, { read: fail, write: fail, retain: fail });
    expect((await b.sync()).progress.phase).toBe("complete");
  });
});

it("never downloads a commit that it has published itself", async () => {
  const { storage, a, b } = await syncedDevices(story);
  // After the setup the other device may have published last. This sync takes that commit in, so
  // that it isn't fetched in the rounds below.
  await a.sync();
  for (const text of ["二稿", "三稿"]) {
    a.write(STORY, "2.md", text);
    storage.requests = [];
    await a.sync();
    // Publishing reads each commit back once to compare it. So the commits fetched must be exactly
    // those written in the same round; one more would be a download of something already known.
    const readBack = storage.requested("put", /commits/);
    expect(storage.requested("get", /commits/)).toEqual(readBack);
  }
  await b.sync();
  expect((await a.service.check()).devices).toContainEqual(
    expect.objectContaining({ name: b.name, receivedCurrent: true }),
  );
});
