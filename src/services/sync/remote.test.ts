import { describe, expect, it } from "vitest";
import { stableSyncJson } from "@/domain/sync/canonical-json";
import { syncModelConfigItem } from "@/domain/sync/models/item";
import {
  hashOf,
  joinedDevices,
  MemorySyncStorage,
  syncedDevices,
  syncItem,
  TEST_SYNC_RUNTIME,
} from "../../../tests/support/sync/devices";
import { commitPath, deviceFolder, packPath } from "./layout";
import { SyncRemote } from "./remote";

const STORY = "book:雪夜";
const story = syncItem("book", "雪夜", { "1.md": "一" });
const other = syncItem("book", "归途", { "1.md": "启程" });
const AT = "2030-01-01T00:00:00.000Z";

function openRemote() {
  const storage = new MemorySyncStorage();
  const runtime = { ...TEST_SYNC_RUNTIME, id: () => "s", now: () => AT };
  return { storage, remote: new SyncRemote(storage, runtime) };
}

function commitOf(sequence: number) {
  const names = { spaceId: "s", deviceId: "d", deviceName: "甲", createdAt: AT };
  return { schemaVersion: 1, ...names, sequence, items: {}, receipts: {} } as const;
}

describe("the remote format", () => {
  it("is byte for byte the one that the desktop edition reads", async () => {
    const { storage, remote } = openRemote();
    await remote.createSpace("空间");
    const revision = await remote.revision("s", story, story, { d: 1 }, []);
    await remote.publish({ ...commitOf(257), items: { [STORY]: revision } });

    const [manifest, chapter] = [hashOf("{}"), hashOf("一")];
    const texts = [`"${manifest}":"{}"`, `"${chapter}":"一"`].sort().join(",");
    const packText = `{"files":{${texts}},"schemaVersion":1}`;
    const pack = hashOf(packText);
    const files = `{"1.md":{"hash":"${chapter}","pack":"${pack}"},"quillmere.json":{"hash":"${manifest}","pack":"${pack}"}}`;
    const commit = `{"createdAt":"${AT}","deviceId":"d","deviceName":"甲","items":{"book:雪夜":{"clock":{"d":1},"files":${files},"id":"雪夜","kind":"book","title":"雪夜"}},"receipts":{},"schemaVersion":1,"sequence":257,"spaceId":"s"}`;
    expect(Object.fromEntries(storage.files)).toEqual({
      "spaces/s/space.json": `{"createdAt":"${AT}","id":"s","itemCount":0,"lastUpdatedAt":null,"name":"空间","schemaVersion":1}`,
      [`spaces/s/objects/${pack.slice(0, 2)}/${pack}.json`]: packText,
      [`spaces/s/devices/d/commits/0000000001/000000000257-${hashOf(commit)}.json`]: commit,
      "spaces/s/devices/d/head.json": `{"hash":"${hashOf(commit)}","schemaVersion":1,"sequence":257}`,
    });
    expect(commitPath("d", 256, "h")).toBe("d/commits/0000000000/000000000256-h.json");
  });

  it.each([
    [[], 0],
    [[256_000, 256_000], 1],
    [[256_000, 256_001], 2],
    [[1, 600_000, 1], 3],
  ])("puts texts of %j units into %i packs", async (lengths, packs) => {
    const { storage, remote } = openRemote();
    const texts = lengths.map((length, n) => String(n).repeat(length));
    expect((await remote.uploadContents("s", [...texts, ...texts])).size).toBe(texts.length);
    expect(storage.files.size).toBe(packs);
  });

  it("counts an item until a deletion has seen its last version", async () => {
    const { a, b } = await syncedDevices(story, other);
    a.items.delete(STORY);
    const { config } = await a.sync();
    if (config === null) throw new Error("Not connected.");
    expect(await b.service.connect(config, "")).toMatchObject([{ itemCount: 1 }]);
  });
});

describe("uploading", () => {
  const text = "雪落无声".repeat(20);
  const packText = stableSyncJson({ schemaVersion: 1, files: { [hashOf(text)]: text } });
  const path = packPath("s", hashOf(packText));

  it("writes a pack again that was cut off at any byte, or damaged", async () => {
    const bytes = Buffer.from(packText);
    const cut = Array.from(bytes, (_, length) => bytes.subarray(0, length).toString());
    for (const damaged of [...cut, packText.replace("雪", "雨"), `${packText} `, "\0\0"]) {
      const { storage, remote } = openRemote();
      storage.files.set(path, damaged);
      await remote.uploadContents("s", [text]);
      expect(storage.files.get(path)).toBe(packText);
    }
  });

  it("notices a server that stores something else, and writes no head then", async () => {
    const { storage, remote } = openRemote();
    storage.put = async (at, sent) => void storage.files.set(at, `${sent}\n`);
    await expect(remote.uploadContents("s", [text])).rejects.toThrow("上传内容读回校验失败。");
    await expect(remote.publish(commitOf(1))).rejects.toThrow("同步提交读回校验失败。");
    expect(storage.paths(/head/)).toEqual([]);
  });
});

describe("damaged records of a device", () => {
  it.each<[string, RegExp, string | null, number | undefined]>([
    ["a head that is no JSON", /head/, "{", 2],
    ["no head", /head/, null, 2],
    ["a changed last commit", /0002-/, "{}", 1],
    ["changed commits", /commits/, "{}", undefined],
    ["no commits", /commits/, null, undefined],
  ])("%s", async (_, pattern, text, outcome) => {
    const { storage, remote } = openRemote();
    for (const sequence of [1, 2]) await remote.publish(commitOf(sequence));
    await storage.mkdir("spaces/s/devices/d/commits/0000000001");
    for (const path of storage.paths(pattern)) {
      if (text === null) storage.files.delete(path);
      else storage.files.set(path, text);
    }
    const [device] = await remote.devices("s");
    expect(device?.commit.sequence).toBe(outcome);
  });

  it("lists spaces beside one whose record was cut off, but not beside a foreign one", async () => {
    const { storage, remote } = openRemote();
    const space = await remote.createSpace("空间");
    storage.files.set("spaces/cut/space.json", stableSyncJson(space).slice(0, 30));
    expect(await remote.spaces()).toEqual([{ ...space, lastUpdatedAt: AT }]);
    storage.files.set("spaces/copy/space.json", stableSyncJson(space));
    await expect(remote.spaces()).rejects.toThrow("同步空间身份不一致。");
  });
});

describe("a hostile storage", () => {
  interface Forgery {
    readonly texts?: Record<string, string>;
    readonly pack?: (text: string) => string | null;
    /** Changes the pack before it is named. */
    readonly packed?: (text: string) => string;
    readonly commit?: (text: string) => string;
  }

  /** Publishes a newer version of the story as a third device. Its hashes fit unless forged. */
  async function withForgery({ texts = {}, ...forge }: Forgery) {
    const devices = await syncedDevices(story, other);
    const { storage, a } = devices;
    const spaceId = a.metadata?.config?.spaceId ?? "";
    const entries = Object.entries({ "quillmere.json": "{}", "1.md": "伪造", ...texts });
    const files = Object.fromEntries(entries.map(([, text]) => [hashOf(text), text]));
    const packText = (forge.packed ?? String)(stableSyncJson({ schemaVersion: 1, files }));
    const pack = hashOf(packText);
    const stored = forge.pack ? forge.pack(packText) : packText;
    if (stored !== null) storage.files.set(packPath(spaceId, pack), stored);
    const revision = {
      ...story,
      clock: { [a.metadata?.deviceId ?? ""]: 1, d: 1 },
      files: Object.fromEntries(entries.map(([path, t]) => [path, { hash: hashOf(t), pack }])),
    };
    const commit = { ...commitOf(1), spaceId, items: { [STORY]: revision } };
    const text = (forge.commit ?? String)(stableSyncJson(commit));
    const [folder, hash] = [deviceFolder(spaceId, "d"), hashOf(text)];
    storage.files.set(commitPath(folder, 1, hash), text);
    storage.files.set(
      `${folder}/head.json`,
      stableSyncJson({ schemaVersion: 1, hash, sequence: 1 }),
    );
    return devices;
  }

  it("is believed when nothing is forged", async () => {
    const { b } = await withForgery({});
    await b.sync();
    expect(b.read(STORY, "1.md")).toBe("伪造");
  });

  it.each<[string, Forgery]>([
    ["a missing pack", { pack: () => null }],
    ["a changed pack", { pack: (text) => text.replace("伪造", "篡改") }],
    ["a text under another's hash", { packed: (text) => text.replace("伪造", "篡改") }],
    ["a pack that is no JSON", { packed: () => "<html>" }],
    ["a file of the agent", { texts: { "agent/x.md": "x" } }],
    ["an intent to replay", { texts: { "transactions/intent.json": "{}" } }],
    ["an empty manifest", { texts: { "quillmere.json": "" } }],
  ])("changes nothing with %s, while other works go on", async (_, forgery) => {
    const { a, b } = await withForgery(forgery);
    a.write("book:归途", "1.md", "再启程");
    await a.sync();
    expect((await b.sync()).issues).toMatchObject([
      { key: STORY, message: expect.stringContaining("未通过完整性校验，本次未改动该作品。") },
    ]);
    expect(b.items.get(STORY)).toEqual(story);
    expect(b.read("book:归途", "1.md")).toBe("再启程");
  });

  it("stops only one work with JSON that can't be merged", async () => {
    const { b } = await withForgery({ texts: { "quillmere.json": "{" } });
    b.write(STORY, "quillmere.json", '{"genre":"悬疑"}');
    expect((await b.sync()).issues).toMatchObject([{ key: STORY, reason: "failed" }]);
    expect(b.read(STORY, "1.md")).toBe("一");
  });

  const replacing = (from: string | RegExp, to: string): Forgery => ({
    commit: (text) => text.replace(from, to),
  });
  it.each<[string, Forgery]>([
    ["a path that leaves the folder", replacing('"1.md"', '"../../config/x.md"')],
    ["an absolute path", replacing('"1.md"', '"/etc/x.md"')],
    ["a path with a backslash", replacing('"1.md"', '"..\\\\x.md"')],
    ["a path that names the prototype", replacing('"1.md"', '"__proto__"')],
    ["a pack outside the space", replacing(/"pack":"\w+"/, '"pack":"../../x"')],
    ["an item under another's key", replacing(STORY, "book:归途")],
    ["an absurd clock", replacing('"d":1', '"d":1e300')],
    ["a negative clock", replacing('"d":1', '"d":-1')],
  ])("drops a revision with %s, and no other", async (_, forgery) => {
    const { a, b } = await withForgery(forgery);
    for (const key of [STORY, "book:归途"]) a.write(key, "1.md", "甲写的");
    for (const device of [a, b]) expect((await device.sync()).issues).toEqual([]);
    expect(b.items).toEqual(a.items);
    expect(b.read(STORY, "1.md")).toBe("甲写的");
  });

  it("doesn't end a work's sync with the highest clock there is", async () => {
    const { a, b } = await withForgery({
      commit: (text) => text.replace(/("clock":\{"[\w-]+":)1/, `$1${Number.MAX_SAFE_INTEGER}`),
    });
    for (const text of ["甲写的", "甲又写的"]) {
      await a.sync();
      a.write(STORY, "1.md", text);
      for (const device of [a, b]) expect((await device.sync()).issues).toEqual([]);
      expect(b.read(STORY, "1.md")).toBe(text);
    }
  });

  it("refuses a commit with another device's id", async () => {
    const { b } = await withForgery(replacing('"deviceId":"d"', '"deviceId":"e"'));
    const before = b.metadata;
    await expect(b.sync()).rejects.toThrow("有设备的同步记录无法识别");
    expect([...b.items.values()]).toEqual([other, story]);
    expect(b.metadata).toEqual(before);
  });

  it("asks for no path that a listing has made up", async () => {
    const { storage, b } = await joinedDevices(story);
    const list = storage.list.bind(storage);
    storage.list = async (path) => ["..", "a/../..", "constructor", ...(await list(path))];
    await b.sync();
    expect(storage.requested("get", /\.\.|constructor/)).toEqual([]);
    expect(b.items.get(STORY)).toEqual(story);
  });

  it("deletes nothing by being empty, and is not taken for a copy of the works", async () => {
    const { storage, b } = await syncedDevices(story);
    storage.files.clear();
    await expect(b.sync()).rejects.toThrow("网盘上已没有这个同步空间");
    expect(storage.files.size).toBe(0);
    expect(b.items.get(STORY)).toEqual(story);
  });
});

it("keeps an API key out of the cached packs and out of the status", async () => {
  const model = {
    id: "mine",
    label: "我的模型",
    provider: "custom",
    modelId: "m",
    api: "openai-completions",
    baseUrl: "https://api.example.com",
    reasoning: false,
    defaultThinkingLevel: "off",
    thinkingLevelOptions: ["low"],
    temperatureOptions: [0.1, 0.7, 1],
  } as const;
  const { b } = await joinedDevices(syncModelConfigItem(model, "sk-remote-secret-1234"));
  b.add(syncModelConfigItem(model, "sk-local-secret-5678"));
  const shown = JSON.stringify([await b.sync(), [...b.packs]]);
  expect(shown).toMatch(/••••1234/);
  expect(shown).not.toMatch(/sk-/);
});
