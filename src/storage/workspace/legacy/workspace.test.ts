/*
 * Runs the repository of the root files on in-memory devices: a first start, old formats, damaged
 * or missing files, the order of saves, and the check that decides whether the root files are due
 * to become a work. Tests put raw files on a device, call bootstrap, and compare its result and
 * warnings with what is then on the disk. Calling legacyOn again on the same device stands for the
 * next start of the app, so whatever the second call finds has to come from the files.
 */
import { describe, expect, test } from "vitest";
import { type Conversation, createEmptyConversation } from "@/domain/conversation/conversation";
import { DEFAULT_MODEL_SETTINGS } from "@/domain/models/settings";
import { DEFAULT_USER_PREFERENCES } from "@/domain/preferences/preferences";
import { DEFAULT_DOCUMENT } from "@/domain/workspace/default-document";
import { MemoryDisk } from "@/platform/memory/files";
import { memoryPlatform } from "@/platform/memory/platform";
import type { Platform } from "@/platform/platform";
import { failDisk, hookedFiles } from "../../../../tests/support/apps/agent";
import { faultyFiles, testEveryFault } from "../../../../tests/support/disk/faults";
import { storageOn, textsIn } from "../../../../tests/support/storage/files";
import { appStorageOn } from "../../../../tests/support/storage/workspace";
import { smallBook } from "../../../../tests/support/works/small-book";
import { LegacyWorkspaceImportMarker, shouldImportLegacyWorkspace } from "./import";
import { cleanupRootConversationTemporaries } from "./root-conversation-temporaries";
import type { FileWorkspaceRepository } from "./workspace";

const THEN = "2026-01-01T00:00:00.000Z";
const MODEL = {
  id: "model-1",
  label: "我的模型",
  provider: "openai",
  baseUrl: "https://example.com/v1",
  modelId: "chat",
};
const PROMPT = { id: "m1", role: "user", content: "续写", status: "complete", createdAt: THEN };
const REPLY = { ...PROMPT, id: "m2", role: "assistant", content: "雨停了。" };

/** Root files in the oldest format. */
const OLD_ROOT = {
  "document.md": "# 雨夜\r\n\n她推开门。",
  "conversation.json": text({ schemaVersion: 1, messages: [PROMPT, REPLY], updatedAt: THEN }),
  "model.json": text({ schemaVersion: 2, models: [MODEL], defaultModelId: "model-1" }),
  "preferences.json": text({ schemaVersion: 1, appearance: "dark" }),
};

/**
 * The workspace is claimed before anything is written to it. The files are put there as plain
 * text, so a test can start from an old format or from broken JSON.
 */
async function deviceWith(files: Readonly<Record<string, string>>): Promise<Platform> {
  const device = memoryPlatform({ disk: new MemoryDisk() });
  await device.claimWorkspace();
  await put(device, files);
  return device;
}

async function put(device: Platform, files: Readonly<Record<string, string>>): Promise<void> {
  const { backend } = storageOn(device);
  for (const [path, content] of Object.entries(files)) await backend.write(path, content);
}

function legacyOn(device: Platform): FileWorkspaceRepository {
  return appStorageOn(device).legacy;
}

/**
 * This has to stay a function declaration: OLD_ROOT calls it further up while the module loads,
 * when a const would not be initialised yet.
 */
function text(value: unknown): string {
  return JSON.stringify(value);
}

/** The archive holds the whole text of the old conversation. */
async function expectArchived(device: Platform, original: string): Promise<void> {
  const files = await textsIn(storageOn(device).backend);
  expect(files["conversation-migration.json"]).toBeDefined();
  // The archive keeps the old file as a string inside JSON, so the original is quoted once more
  // before the search: {"a":1} is looked for as "{\"a\":1}".
  expect(Object.values(files).some((content) => content.includes(text(original)))).toBe(true);
}

describe("the first start", () => {
  test("creates every file with its default, and the second start writes nothing", async () => {
    const device = await deviceWith({});
    const first = await legacyOn(device).bootstrap();
    expect(first).toMatchObject({
      document: DEFAULT_DOCUMENT,
      conversation: { messages: [], history: [] },
      modelSettings: DEFAULT_MODEL_SETTINGS,
      preferences: DEFAULT_USER_PREFERENCES,
      recoveryWarnings: [],
    });
    const files = faultyFiles(device.files);
    expect(await legacyOn({ ...device, files }).bootstrap()).toEqual(first);
    // No recorded step means that the second start found every default already stored and had
    // nothing to write.
    expect(files.steps).toEqual([]);
  });

  testEveryFault("survives a fault at any write", {
    run: (device) => legacyOn(device).bootstrap(),
    after: async (device) => {
      const { document, recoveryWarnings } = await legacyOn(device).bootstrap();
      // The warnings are spread in behind the document, so this one comparison demands both the
      // default text and an empty list of warnings.
      expect([document, ...recoveryWarnings]).toEqual([DEFAULT_DOCUMENT]);
      await expectNoTemporaries(device);
    },
  });
});

describe("root files in an old format", () => {
  test("are cleaned of temporaries without losing a message", async () => {
    const node = `conversation-data/${"a".repeat(64)}.json`;
    // The last two look like temporaries but must survive: one belongs to the document, and the
    // other has no 64-digit hash for a name.
    const kept = ["conversation.json", node, "document.md.tmp-1", "conversation-data/x.json.tmp-1"];
    const left = ["conversation.json.tmp-1", "conversation-migration.json.tmp-2", `${node}.tmp-3`];
    const files = Object.fromEntries([...kept, ...left].map((path) => [path, "文"]));
    const { backend } = storageOn(await deviceWith(files));
    await cleanupRootConversationTemporaries(backend);
    expect(new Set(Object.keys(await textsIn(backend)))).toEqual(new Set(kept));
  });

  testEveryFault("are migrated, wherever the migration was interrupted", {
    before: (device) => put(device, OLD_ROOT),
    run: (device) => legacyOn(device).bootstrap(),
    after: async (device) => {
      // The old files hold no permissionMode and model settings of version 2, so these values show
      // that the migration fills in and raises what is stored. The document keeps its mixed line
      // endings.
      expect(await legacyOn(device).bootstrap()).toMatchObject({
        document: OLD_ROOT["document.md"],
        conversation: { messages: [{ content: "续写" }, { content: "雨停了。" }] },
        modelSettings: { schemaVersion: 3, defaultModelId: "model-1" },
        preferences: { appearance: "dark", permissionMode: "request-approval" },
        recoveryWarnings: [],
      });
      await expectArchived(device, OLD_ROOT["conversation.json"]);
      await expectNoTemporaries(device);

      // Once the migration is complete, a further start must not write, or every start would
      // migrate again.
      const files = faultyFiles(device.files);
      await legacyOn({ ...device, files }).bootstrap();
      expect(files.steps).toEqual([]);
    },
  });

  // PROMPT alone lacks proposalIds, which messages of the newer formats carry.
  const current = { ...createEmptyConversation(THEN), messages: [{ ...PROMPT, proposalIds: [] }] };
  // The last row already has the shape used in memory, but it lies in conversation.json as one
  // whole text and not as blobs, so it is archived too.
  test.each([
    { schemaVersion: 2, selectedModelId: "model-1", messages: [PROMPT], updatedAt: THEN },
    { schemaVersion: 3, selectedModelId: "", messages: current.messages, updatedAt: THEN },
    current,
  ])("a conversation of version $schemaVersion is archived as well", async (stored) => {
    const device = await deviceWith({ "conversation.json": text(stored) });
    const { conversation, recoveryWarnings } = await legacyOn(device).bootstrap();
    expect(conversation).toMatchObject({ schemaVersion: 4, messages: [{ content: "续写" }] });
    expect(recoveryWarnings).toEqual([]);
    await expectArchived(device, text(stored));
  });

  test("an interrupted append is replayed", async () => {
    // The intent carries the complete document after the append, not just the added part.
    // Replaying it therefore replaces the text of OLD_ROOT, and doing so twice would give the same
    // result.
    const intent = {
      schemaVersion: 1,
      operationId: "operation",
      messageId: "m2",
      document: "她推开门。\n\n雨停了。",
      conversation: { schemaVersion: 1, messages: [PROMPT, REPLY], updatedAt: THEN },
      createdAt: THEN,
    };
    const device = await deviceWith({ ...OLD_ROOT, "append-intent.json": text(intent) });
    const { document, recoveryWarnings } = await legacyOn(device).bootstrap();
    expect(document).toBe(intent.document);
    expect(recoveryWarnings).toEqual(["已恢复上次未完成的正文追加。"]);
    // An intent left behind would be replayed at the next start, over any text saved in between.
    expect(await storageOn(device).backend.exists("append-intent.json")).toBe(false);
  });

  test("a reply that was still being written is kept and marked", async () => {
    // After a restart nothing is writing this reply any more, so a stored streaming status can
    // only mean an interruption.
    const messages = [PROMPT, { ...REPLY, status: "streaming" }];
    const stored = text({ schemaVersion: 1, messages, updatedAt: THEN });
    const device = await deviceWith({ "conversation.json": stored });
    const interrupted = await legacyOn(device).bootstrap();
    expect(interrupted.recoveryWarnings).toEqual(["上次执行已中断，已保存的内容已保留。"]);
    expect(interrupted.conversation.messages[1]).toMatchObject({
      content: "雨停了。",
      status: "cancelled",
    });
    // The cancelled status was stored by the first start, so the second has nothing left to
    // report.
    expect((await legacyOn(device).bootstrap()).recoveryWarnings).toEqual([]);
  });
});

describe("a damaged file", () => {
  test.each([
    ["conversation.json", "会话文件已损坏，已备份并创建新会话。"],
    ["model.json", "模型配置已损坏，已备份并恢复默认配置。"],
    ["preferences.json", "个人偏好已损坏，已备份并恢复默认设置。"],
    ["append-intent.json", "追加事务文件已损坏，已备份；正文未自动变更。"],
  ])("%s is kept aside, and the start says so", async (file, warning) => {
    // The JSON breaks off after a comma, so it fails to parse whichever of the four files it
    // stands for. The other root files stay sound.
    const device = await deviceWith({ ...OLD_ROOT, [file]: '{"schemaVersion":1,' });
    const { document, recoveryWarnings } = await legacyOn(device).bootstrap();
    expect(document).toBe(OLD_ROOT["document.md"]);
    // Exactly one warning is allowed: damage to one file must not spread to the others.
    expect(recoveryWarnings).toEqual([warning]);
    const files = Object.entries(await textsIn(storageOn(device).backend));
    const aside = files.filter(([path]) => path.startsWith(`${file}.corrupt-`));
    // There has to be a single copy, with the damaged text unchanged, since it may be all that is
    // left to recover from.
    expect(aside.map(([, content]) => content)).toEqual(['{"schemaVersion":1,']);
    expect((await legacyOn(device).bootstrap()).recoveryWarnings).toEqual([]);
  });

  test("of preferences, damaged or unreadable for a moment, lets the author approve each change", async () => {
    const device = await deviceWith({ "preferences.json": "{" });
    const { hooks, device: hooked } = hookedFiles();
    // The chain gets as far as failDisk only when the preferences file is read, so bootstrap reads
    // all other files normally.
    hooks.before = (method, path) =>
      method === "readText" && path.endsWith("preferences.json") && failDisk();
    for (const opened of [hooked(device), device]) {
      const { preferences } = await legacyOn(opened).bootstrap();
      // The author's own choice of permission mode is unknown here, so the expected value replaces
      // the default one with the mode that asks first.
      expect(preferences).toEqual({
        ...DEFAULT_USER_PREFERENCES,
        permissionMode: "request-approval",
      });
    }
  });

  test("model settings that can't be read are never overwritten by a change", async () => {
    const device = await deviceWith({ "model.json": "{" });
    // The change returns the settings as they are, yet it must still be refused, because saving it
    // would overwrite the damaged file. Bootstrap isn't called first, since it would set that file
    // aside and restore the defaults.
    const changing = legacyOn(device).updateModelSettings((settings) => settings);
    await expect(changing).rejects.toThrow("模型配置已损坏，已停止同步以保护数据。");
    expect(await storageOn(device).backend.read("model.json")).toBe("{");
  });
});

describe("a conversation stored as blobs", () => {
  test("is left untouched when its manifest or a blob is missing, and the text can be written", async () => {
    // The second case removes every blob, including the archived source, so nothing can be rebuilt
    // from the archive and the conversation stays unreadable.
    for (const isLost of [
      (path: string) => path === "conversation.json",
      (path: string) => path.startsWith("conversation-data/"),
    ]) {
      const device = await deviceWith(OLD_ROOT);
      // This start migrates the old conversation into a manifest and blobs, which the next lines
      // then partly delete.
      await legacyOn(device).bootstrap();
      const { backend } = storageOn(device);
      for (const path of Object.keys(await textsIn(backend)).filter(isLost)) {
        await backend.delete(path);
      }
      const left = await textsIn(backend);

      const legacy = legacyOn(device);
      const opened = { isConversationUnreadable: true, preferences: { appearance: "dark" } };
      expect(await legacy.bootstrap()).toMatchObject(opened);
      // An empty conversation saved now would take the place of one that may still be recovered,
      // so the save has to fail and leave all files as they were.
      await expect(legacy.saveConversation(createEmptyConversation())).rejects.toThrow();
      expect(await textsIn(backend)).toEqual(left);
      await legacy.saveDocument("新");

      // Only this explicit step gives the lost conversation up. After it, the next start can read
      // a conversation again, and the document saved meanwhile is still there.
      await legacy.setConversationAside();
      const reopened = { document: "新", isConversationUnreadable: false };
      expect(await legacy.bootstrap()).toMatchObject(reopened);
    }
  });

  test("that a full disk can't bring up to date is no unreadable one", async () => {
    const device = await deviceWith(OLD_ROOT);
    const writeText = () => Promise.reject(new Error("No space left on the device."));
    // Only writeText is replaced, so the old files can still be read. The migration then succeeds
    // in memory, and just storing its result fails.
    const full = { ...device, files: { ...faultyFiles(device.files), writeText } };
    const { conversation, isConversationUnreadable } = await legacyOn(full).bootstrap();
    expect(isConversationUnreadable).toBe(false);
    expect(conversation.messages).not.toEqual([]);
  });

  test("is restored from the archive", async () => {
    const device = await deviceWith(OLD_ROOT);
    const { conversation } = await legacyOn(device).bootstrap();
    const { backend } = storageOn(device);
    const pieces = Object.entries(await textsIn(backend, "conversation-data"));
    const ofReply = pieces.filter(([, piece]) => /scalar.*assistant/.test(piece));
    // The archived source must not be among the deleted pieces, as the restore reads the
    // conversation from it.
    for (const [path] of ofReply) await backend.delete(path);
    const restored = await legacyOn(device).bootstrap();
    expect(restored.conversation).toEqual(conversation);
    expect(restored.recoveryWarnings).toEqual(["已从本地迁移备份恢复旧版会话，原始记录已保留。"]);
  });
});

test("saves reach the disk in their order, even when the first one is refused", async () => {
  const device = await deviceWith({});
  const legacy = legacyOn(device);
  const conversation = await conversationWith(legacy, "一");
  // The saves are started together without waiting for one another, so their order on disk depends
  // on the repository alone. The first three are invalid: an empty time, a font size of 99, and a
  // default model that isn't in the list.
  const saves = [
    legacy.saveConversation({ ...conversation, updatedAt: "" }),
    legacy.savePreferences({ ...DEFAULT_USER_PREFERENCES, conversationFontSize: 99 }),
    legacy.saveModelSettings({ ...DEFAULT_MODEL_SETTINGS, defaultModelId: "gone" }),
    legacy.saveDocument("先"),
    legacy.saveConversation(conversation),
    legacy.saveDocument("后"),
  ];
  // Waiting with Promise.all would stop at the first refusal. Here a save that succeeded becomes
  // an empty string, at the same position as its call.
  const outcomes = (await Promise.allSettled(saves)).map((outcome) =>
    outcome.status === "rejected" ? outcome.reason.message : "",
  );
  expect(outcomes).toEqual([
    "会话数据无效，无法保存。",
    "个人偏好无效，无法保存。",
    "模型配置无效，无法保存。",
    "",
    "",
    "",
  ]);
  // The later of the two documents wins, and the valid conversation is stored although an invalid
  // one was refused before it.
  expect(await legacyOn(device).bootstrap()).toMatchObject({ document: "后", conversation });
});

async function conversationWith(
  legacy: FileWorkspaceRepository,
  content: string,
): Promise<Conversation> {
  const { conversation } = await legacy.bootstrap();
  const message = { id: "m1", role: "user", content, status: "complete", createdAt: THEN } as const;
  return { ...conversation, messages: [{ ...message, proposalIds: [] }] };
}

describe("the import into a work", () => {
  // The marker object holds no state besides the backend, so a new one for each check sees just
  // what is on the disk.
  const isDue = (device: Platform) => {
    const { backend } = storageOn(device);
    return shouldImportLegacyWorkspace(backend, new LegacyWorkspaceImportMarker(backend));
  };
  // The first import is recognised by both this id and this migration source. A manifest in the
  // same folder without them doesn't count, as the last row below shows.
  const importedBook = {
    ...smallBook(),
    id: "book_legacy",
    migration: { source: "legacy-single-workspace-v1", migratedAt: THEN },
  };
  const empty = createEmptyConversation(THEN);

  // Each row gives a name, whether an import is due, and the files that are put over the defaults.
  // A chosen model adds no message, so it isn't due, while a conversation that fails to parse
  // might hold messages, so it is.
  test.each([
    ["an untouched workspace", false, {}],
    ["a document of the author's", true, { "document.md": "雨" }],
    ["an append still to come", true, { "append-intent.json": "{}" }],
    ["a chosen model", false, { "conversation.json": text({ ...empty, selectedModelId: "m" }) }],
    ["something said", true, { "conversation.json": OLD_ROOT["conversation.json"] }],
    ["a conversation that can't be read", true, { "conversation.json": "{" }],
    [
      "a work that only has the name",
      true,
      { ...OLD_ROOT, "catalog-projects/books/book_legacy/quillmere.json": text(smallBook()) },
    ],
  ])("%s: %s", async (_, due, files) => {
    const device = await deviceWith({});
    // The defaults are written first, so a row that changes nothing is compared with a real
    // default document and not with a missing file.
    await legacyOn(device).bootstrap();
    await put(device, files);
    expect(await isDue(device)).toBe(due);
  });

  test("happens once, even when the marker was not written or the work is deleted", async () => {
    const folder = "catalog-projects/books/book_legacy";
    const device = await deviceWith({
      ...OLD_ROOT,
      [`${folder}/quillmere.json`]: text(importedBook),
    });
    // The check finds the imported work without a marker, and records the marker itself before it
    // answers no.
    expect(await isDue(device)).toBe(false);
    await storageOn(device).backend.delete(folder);
    // The work is gone now, but the marker exists and no later import id is stored, so the check
    // stops before it looks at the root text.
    expect(await isDue(device)).toBe(false);
    const noted = await storageOn(device).backend.read("legacy-workspace-import-v1.completed");
    expect(noted).toBe("legacy-single-workspace-v1\n");
  });
});

async function expectNoTemporaries(device: Platform): Promise<void> {
  const paths = Object.keys(await textsIn(storageOn(device).backend));
  expect(paths.filter((path) => path.includes(".tmp"))).toEqual([]);
}
