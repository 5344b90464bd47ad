import { describe, expect, test } from "vitest";
import { isRead } from "@/domain/conversation/conversation";
import { allConversationMessages } from "@/domain/conversation/sessions";
import { QuillmereError } from "@/domain/core/app-error";
import {
  BOOK_KEY,
  type ChattingDevice,
  chattingDevices,
  syncInOrder,
} from "../../../../tests/support/sync/conversations";
import { syncItem } from "../../../../tests/support/sync/devices";

const HEAD = /conversations\/head\.json$/;

/** 甲 has said "一" in the session "s", and 乙 has it too. */
async function sharedSession() {
  const devices = await chattingDevices();
  devices.a.say("s", "一");
  await syncInOrder(devices.a, devices.b, devices.a);
  devices.storage.requests = [];
  return devices;
}

test("messages of both devices end up in one order, and then nothing moves", async () => {
  const { storage, a, b } = await sharedSession();
  a.say("s", "甲二");
  b.say("s", "乙二");
  a.say("s", "甲三");
  b.say("t", "另起");
  await syncInOrder(a, b, a, b);
  expect(a.chats()).toEqual({ s: ["一", "甲二", "甲三", "乙二"], t: ["另起"] });
  expect(b.chats()).toEqual(a.chats());
  const origins = b.conversation.history.find(isRead)?.messages.map(({ remote }) => remote?.device);
  expect(origins).toEqual(["甲", "甲", "甲", undefined]);

  await syncInOrder(a, b);
  storage.requests = [];
  const status = await a.sync();
  expect(status.conversations).toMatchObject({
    localSessions: { [BOOK_KEY]: 2 },
    remoteBooks: { [BOOK_KEY]: { sessions: 2 } },
    lastRun: { uploaded: 0, downloaded: 0 },
    issues: [],
  });
  expect(status.progress.phase).toBe("complete");
  expect([...storage.requested("put"), ...storage.requested("get", /objects/)]).toEqual([]);
});

test("an upload takes nothing in, and doesn't make later downloads skip it", async () => {
  const { a, b } = await sharedSession();
  a.say("s", "甲二");
  b.say("s", "乙二");
  for (const device of [a, b, a]) await device.sync("upload");
  expect(a.chats()).toEqual({ s: ["一", "甲二"] });
  for (const device of [a, b]) {
    await device.sync("download");
    expect(device.chats()).toEqual({ s: ["一", "甲二", "乙二"] });
  }
});

test("a rewritten message and a deleted session go on the other device too", async () => {
  const { a, b } = await sharedSession();
  a.say("t", "要删的");
  a.say("s", "要改写的");
  await syncInOrder(a, b);
  a.conversation = { ...a.conversation, messages: a.conversation.messages.slice(0, 1) };
  a.say("s", "改写后");
  b.deleteSession("t");
  await syncInOrder(a, b, a);
  for (const device of [a, b]) expect(device.chats()).toEqual({ s: ["一", "改写后"] });
});

test("a session that can't be read is deleted nowhere, and waits while the others go on", async () => {
  const { a, b } = await sharedSession();
  a.say("s", "甲二");
  a.say("t", "另起");
  b.say("s", "乙二");
  a.damagedSession = "s";
  await syncInOrder(b, a, b);
  expect(await a.issueCodes()).toEqual(["conversationsFailed"]);
  expect([a.chats(), b.chats()]).toEqual([
    { s: ["一", "甲二"], t: ["另起"] },
    { s: ["一", "乙二"], t: ["另起"] },
  ]);
  a.damagedSession = null;
  await syncInOrder(a, b, a);
  for (const device of [a, b]) {
    expect(device.chats()).toEqual({ s: ["一", "甲二", "乙二"], t: ["另起"] });
  }
});

test("a deleted session doesn't keep the open one from being updated in the same sync", async () => {
  const { a, b } = await chattingDevices();
  a.say("t", "要删的");
  await a.sync();
  a.say("s", "一");
  await syncInOrder(a, b, a);
  b.deleteSession("t");
  b.say("s", "乙二");
  await syncInOrder(b, a);
  expect(a.chats()).toEqual({ s: ["一", "乙二"] });
});

test("a deletion takes no message that its device never had", async () => {
  const { a, b, c } = await chattingDevices();
  // Older versions gave the first chats of unrelated devices one id.
  a.say("s", "甲的旧聊天");
  await a.sync();
  a.deleteSession("s");
  b.say("s", "乙的聊天");
  await syncInOrder(a, b, c, a, b);
  for (const device of [a, b, c]) expect(device.chats()).toEqual({ s: ["乙的聊天"] });

  a.deleteSession("s");
  b.say("s", "乙接着聊");
  await syncInOrder(a, b, c, a, b);
  for (const device of [a, b, c]) expect(device.chats()).toEqual({ s: ["乙的聊天", "乙接着聊"] });
});

test("a deletion counts also on a device whose clock was set back", async () => {
  const { a, b } = await sharedSession();
  b.options.runtime.now = () => "2029-01-01T00:00:00.000Z";
  b.deleteSession("s");
  await syncInOrder(b, a, b);
  for (const device of [a, b]) expect(device.chats()).toEqual({});
});

test("a reply that is still streaming stays here, and travels once it is finished", async () => {
  const { a, b } = await sharedSession();
  a.say("s", "写到一半", { role: "assistant", status: "streaming" });
  b.say("s", "乙二");
  await syncInOrder(b, a, b);
  expect([a.chats().s, b.chats().s]).toEqual([
    ["一", "乙二", "写到一半"],
    ["一", "乙二"],
  ]);
  const messages = a.conversation.messages.map((m) => ({ ...m, status: "complete" as const }));
  a.conversation = { ...a.conversation, messages };
  await syncInOrder(a, b);
  expect(b.chats()).toEqual(a.chats());
});

test("a long session is downloaded with one request for its pack", async () => {
  const { storage, a, b } = await chattingDevices();
  for (let n = 0; n < 200; n++) a.say("s", `第 ${n} 句`);
  await a.sync();
  storage.requests = [];
  await b.sync();
  expect(b.chats()).toEqual(a.chats());
  const packs = storage.requested("get", /objects/);
  expect(packs).toEqual([...new Set(packs)]);
});

test("a conversation switched off and on again is published whole", async () => {
  const { a, b } = await chattingDevices();
  a.say("s", "一");
  await a.sync();
  await a.service.configureConversations([]);
  await syncInOrder(a, b);
  expect(b.chats()).toEqual({});
  await a.service.configureConversations([BOOK_KEY, "skill-library:x"]);
  await syncInOrder(a, b);
  expect(b.chats()).toEqual({ s: ["一"] });
});

describe("a work that comes back with an empty conversation", () => {
  test("from the history deletes no session, and gets them back", async () => {
    const { a, b } = await sharedSession();
    a.deleteWork();
    const { history } = await a.sync();
    const version = history.find(({ key, canRestore }) => key === BOOK_KEY && canRestore);
    await a.service.restore(version?.id ?? "");
    await syncInOrder(a, b, a, b);
    for (const device of [a, b]) expect(device.chats()).toEqual({ s: ["一"] });
  });

  test("gets them back also when the first attempt is refused", async () => {
    const { a, b } = await sharedSession();
    a.say("t", "删掉的");
    await a.sync();
    a.deleteSession("t");
    await syncInOrder(a, b, a, b);
    a.deleteSession("s");
    await a.store.forgetSessions();
    a.isBusy = true;
    await a.sync();
    expect(await a.issueCodes()).toEqual(["conversationsBusy"]);
    a.isBusy = false;
    await syncInOrder(a, b);
    for (const device of [a, b]) expect(device.chats()).toEqual({ s: ["一"] });
  });
});

test.each<[string, (device: ChattingDevice) => void, string, string[]]>([
  ["the author writes meanwhile", (b) => b.say("s", "乙二"), "conversationsChanged", ["乙二"]],
  [
    "the gate refuses",
    () => {
      throw new QuillmereError("busy", "作品正在生成或保存，请完成后再同步。");
    },
    "conversationsChanged",
    [],
  ],
  ["the write fails", () => fail("ENOSPC"), "conversationsFailed", []],
])("when %s, the next sync brings the message", async (_, atGate, code, written) => {
  const { a, b } = await sharedSession();
  a.say("s", "甲二");
  await a.sync();
  b.gate = () => atGate(b);
  await b.sync();
  expect(await b.issueCodes()).toEqual([code]);
  expect(b.chats().s).toEqual(["一", ...written]);
  b.gate = () => {};
  await b.sync();
  expect(await b.issueCodes()).toEqual([]);
  expect(b.chats().s).toEqual(["一", "甲二", ...written]);
});

test("a copy from a run that broke off doesn't replace the original, changed since", async () => {
  const { storage, a, b } = await sharedSession();
  a.say("s", "初稿", { proposalIds: ["p"] });
  await a.sync();
  storage.before = ({ method, path }) =>
    method === "put" && HEAD.test(path) ? fail("offline") : undefined;
  await b.sync();
  expect(b.chats().s).toEqual(["一", "初稿"]);
  storage.before = () => {};

  const messages = a.conversation.messages.map((m) =>
    m.id === "初稿" ? { ...m, content: "改过的稿" } : m,
  );
  a.conversation = { ...a.conversation, messages };
  await syncInOrder(a, b, a);
  for (const device of [a, b]) expect(device.chats().s).toEqual(["一", "改过的稿"]);
  expect(a.conversation.messages).toEqual(messages);
});

test("what the author removes after a sync that broke off stays removed", async () => {
  const { storage, a, b } = await sharedSession();
  a.say("s", "甲二");
  a.say("t", "另起");
  await a.sync();
  storage.before = ({ method }) => (method === "put" ? fail("offline") : undefined);
  await b.sync();
  expect(b.chats()).toEqual({ s: ["一", "甲二"], t: ["另起"] });
  storage.before = () => {};

  b.say("s", "乙改写");
  const messages = b.conversation.messages.filter(({ id }) => id !== "甲二");
  b.conversation = { ...b.conversation, messages };
  b.deleteSession("t");
  await syncInOrder(b, a, b);
  for (const device of [a, b]) expect(device.chats()).toEqual({ s: ["一", "乙改写"] });
});

test("half a head is reported by the others, and repaired by its device", async () => {
  const { storage, a, b } = await chattingDevices();
  a.say("s", "一");
  await a.sync();
  for (const path of storage.paths(HEAD)) storage.files.set(path, '{"hash":"');
  await b.sync();
  expect(await b.issueCodes()).toEqual(["conversationsUnreadable"]);
  await syncInOrder(a, b);
  expect(b.chats()).toEqual({ s: ["一"] });
});

test.each([
  ["has some of it", sharedSession],
  ["has no conversation yet", chattingDevices],
])("what the storage has lost is uploaded again for a device that %s", async (_, start) => {
  const { storage, a, b } = await start();
  a.say("s", "二");
  await a.sync();
  for (const path of storage.paths(/objects/)) storage.files.delete(path);
  await b.sync();
  expect(await b.issueCodes()).toEqual(["conversationsFailed"]);
  await syncInOrder(a, b);
  expect(b.chats().s).toContain("二");
  expect(b.chats()).toEqual(a.chats());
  await syncInOrder(a, b);
  expect(await b.issueCodes()).toEqual([]);
  storage.requests = [];
  await syncInOrder(a, b);
  expect(storage.requested("get", /objects/)).toEqual([]);
});

test("a device that has published no conversation can report what is damaged too", async () => {
  const { storage, a, b } = await chattingDevices();
  a.say("s", "一");
  await a.sync();
  for (const path of storage.paths(/objects/)) storage.files.set(path, "\0\0");
  await syncInOrder(b, a, b);
  expect(b.chats()).toEqual({ s: ["一"] });
});

test.each(["lost", "old"])("a device replaces its %s head", async (fault) => {
  const { storage, a, b } = await sharedSession();
  const heads = new Map(storage.paths(HEAD).map((path) => [path, storage.files.get(path) ?? ""]));
  a.say("s", "二");
  await a.sync();
  for (const [path, text] of heads) {
    if (fault === "lost") storage.files.delete(path);
    else storage.files.set(path, text);
  }
  await syncInOrder(a, b);
  expect(b.chats()).toEqual({ s: ["一", "二"] });
});

test("a tampered message changes nothing here", async () => {
  const { storage, a, b } = await sharedSession();
  a.say("s", "原话");
  await a.sync();
  for (const [path, text] of storage.files) {
    if (text.includes("conversation-message"))
      storage.files.set(path, text.replace("原话", "伪造"));
  }
  await b.sync();
  expect(await b.issueCodes()).toEqual(["conversationsFailed"]);
  expect(b.chats()).toEqual({ s: ["一"] });
});

test("the result tells what became of the conversations", async () => {
  const { a } = await sharedSession();
  const titleAfterSync = async () => (await a.sync()).progress.title;
  a.say("s", "甲二");
  expect(await titleAfterSync()).toBe("对话已上传 1 个，已下载 0 个");
  expect(await titleAfterSync()).toBe("检查完成，没有需要传输的修改");
  a.say("s", "甲三");
  a.add(syncItem("book", "归途"));
  expect(await titleAfterSync()).toBe("已上传 1 项，已下载 0 项；对话已上传 1 个，已下载 0 个");
});

test("a failed run leaves the works synced and says so, and a damaged state is kept", async () => {
  const { storage, a } = await sharedSession();
  storage.before = ({ path }) => (HEAD.test(path) ? fail("offline") : undefined);
  expect(await a.sync()).toMatchObject({
    progress: { phase: "partial", title: expect.stringContaining("部分对话未同步") },
    issues: [],
    conversations: { issues: [{ key: "conversations", code: "conversationsFailed" }] },
  });

  const path = "config/device-sync-conversations.json";
  await a.files.backend.write(path, "{");
  await a.store.forgetSessions();
  await expect(a.store.read()).rejects.toThrow();
  expect(await a.files.backend.read(path)).toBe("{");
});

const SEEDS = Array.from({ length: Number(process.env.QUILLMERE_WALKS ?? 10) }, (_, n) => n + 1);

test.each(SEEDS)("three devices agree after failures, and lose nothing (seed %i)", async (seed) => {
  const { storage, a, b, c } = await chattingDevices();
  let state = seed * 7919;
  const below = (limit: number) => {
    state = (state * 48271) % 2147483647;
    return state % limit;
  };
  const said: { text: string; device: ChattingDevice }[] = [];
  const deleted = new Set<string>();
  const removed = new Set<string>();
  // An app that dies before it has stored its state can't tell a removal from what it never had.
  const dies = seed % 2 === 0;
  for (let step = 0; step < 60; step++) {
    const device = [a, b, c][below(3)] ?? a;
    const sessions = Object.keys(device.chats());
    const session = sessions[below(sessions.length + 1)] ?? `s${step}`;
    const action = below(20);
    if (action < 8) {
      // A record holds no proposal ids, so only the original keeps this one.
      device.say(session, `第 ${step} 步`, { proposalIds: ["p"] });
      said.push({ text: `第 ${step} 步`, device });
    } else if (action === 8) {
      for (const text of device.chats()[session] ?? []) deleted.add(text);
      device.deleteSession(session);
    } else if (action === 9 && !dies && device.conversation.messages.length > 1) {
      const last = device.conversation.messages.at(-1)?.id ?? "";
      removed.add(last);
      const messages = device.conversation.messages.slice(0, -1);
      device.conversation = { ...device.conversation, messages };
    } else {
      const intact = device.store.write;
      let requestsLeft = below(60);
      storage.before = () => (requestsLeft-- === 0 ? fail("offline") : undefined);
      if (below(4) === 0 && dies) device.store.write = async () => fail("killed");
      await device.sync(below(3) === 0 ? "upload" : "download").catch(() => {});
      device.store.write = intact;
    }
  }
  storage.before = () => {};
  await syncInOrder(a, b, c, a, b, c);

  for (const device of [a, b, c]) {
    expect(await device.issueCodes()).toEqual([]);
    expect(device.chats()).toEqual(a.chats());
  }
  const isKept = (text: string) => !deleted.has(text) && !removed.has(text);
  for (const { text, device } of said.filter(({ text }) => isKept(text))) {
    const original = allConversationMessages(device.conversation).find(({ id }) => id === text);
    expect(original?.proposalIds, text).toEqual(["p"]);
  }
  // A deleted session that another device went on with comes back as that device has it.
  const others = Object.values(a.chats()).filter((texts) => !texts.some((t) => deleted.has(t)));
  expect(others.flat().filter((text) => removed.has(text))).toEqual([]);
});

function fail(message: string): never {
  throw new Error(message);
}
