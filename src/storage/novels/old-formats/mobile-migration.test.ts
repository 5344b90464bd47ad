/*
 * Checks the migration of old novels at two levels. The first tests call the pure conversion on a
 * map of texts and look at the index and the writes it returns. The others put the same texts on
 * an in-memory device and open the novel there, which also runs the append recovery and the
 * storing of the result, with faults or refusals along the way. Fixtures come from `oldNovel`, and
 * single tests change one text of them before they start.
 */
import { expect, test } from "vitest";
import { createEmptyAgentResourceBindings } from "@/domain/catalog/resource-bindings";
import {
  type Conversation,
  conversationSchema,
  createEmptyConversation,
} from "@/domain/conversation/conversation";
import { parse } from "@/domain/core/schema";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { memoryPlatform } from "@/platform/memory/platform";
import type { Platform } from "@/platform/platform";
import { ensureDesktopLongProject } from "@/storage/novels/opening";
import { testEveryFault } from "../../../../tests/support/disk/faults";
import { novelsOn } from "../../../../tests/support/storage/novels";
import { OLD_NOVEL_ID, oldNovel } from "../../../../tests/support/works/old-novel";
import { migrateMobileLongProject } from "./mobile-migration";
import { migrateLongSelection } from "./selection-redirect";

const ROOT = `catalog-projects/long-books/${OLD_NOVEL_ID}`;
const TIME = "2025-03-03T00:00:00.000Z";

// Both versions must end in the same outline and lose no text: each old file has a copy, and its
// words are also found in the new novel.
test.each([1, 2] as const)("a novel of version %i keeps every text", (version) => {
  const old = oldNovel(version);
  const { writes, index, manifest, referenceMap } = migrateMobileLongProject(old);
  for (const [path, text] of old) expect(writes.get(`long/mobile-legacy/${path}`)).toBe(text);

  const inIndex = JSON.stringify(index);
  // A text has either moved to a file of its own or been taken into the index. For the second case
  // the text is escaped as JSON and stripped of its outer quotes, since it may be only a part of a
  // longer string there.
  for (const [path, text] of old) {
    const name = /^long\/旧\/(.+)\.md$/.exec(path)?.[1];
    if (name === undefined) continue;
    const moved = referenceMap.get(`file_${name}`);
    if (moved) expect(writes.get(moved.path), path).toBe(text);
    else expect(inIndex).toContain(JSON.stringify(text).slice(1, -1));
  }
  expect(manifest).toMatchObject({ title: "守灯人", updatedAt: index.updatedAt });
  expect(JSON.parse(writes.get("long/index.json") ?? "")).toEqual(index);
  // Old chapters were numbered through the whole book. Now the count starts again in each volume,
  // so the fourth of these five chapters is 2.1.
  expect(placesInVolumes(index)).toEqual(["1.1", "1.2", "1.3", "2.1", "2.2"]);
  expect(index.ledger.committedThroughChapterId).toBe("chapter_2");
});

test("planning notes that today's rules refuse are cut or dropped, and cost no novel", () => {
  const old = oldNovel(2);
  // The slice takes off the byte-order mark in front of the stored index, which JSON.parse would
  // refuse. The changed index is put back without a mark, so this test also covers the plain form.
  const index = JSON.parse((old.get("long/index.json") ?? "").slice(1));
  const { characters, plot } = index;
  characters[0].aliases = ["阿青", "小沈", "阿青", "长".repeat(200)];
  const link = (n: number, from: number, to: number, kind: string) => ({
    ...{ id: `connection_${n}`, fromEventId: `event_${from}`, toEventId: `event_${to}` },
    ...{ kind, order: n, summary: "注".repeat(5000) },
  });
  // Link 2 repeats the ends and the kind of link 1 and is dropped, while link 3 differs in kind
  // and stays. Link 5 would close the circle 1 → 2 → 3 → 1 and is dropped; link 6 joins the same
  // two events the other way round, which makes no circle, and stays.
  plot.connections = [
    link(1, 1, 2, "causal"),
    link(2, 1, 2, "causal"),
    link(3, 1, 2, "temporal"),
    link(4, 2, 3, "temporal"),
    link(5, 3, 1, "temporal"),
    link(6, 1, 3, "temporal"),
  ];
  plot.placements[0].purpose = "写".repeat(5000);
  old.set("long/index.json", JSON.stringify(index));

  const novel = migrateMobileLongProject(old).index;
  // The second 阿青 is gone, and the alias of 200 characters is cut to 120.
  expect(novel.characters[0]?.aliases).toEqual(["阿青", "小沈", "长".repeat(120)]);
  const { eventConnections, narrativePlacements } = novel.plot;
  expect(eventConnections.map(({ id }) => id)).toEqual([
    "connection_1",
    "connection_3",
    "connection_4",
    "connection_6",
  ]);
  // Both long notes had 5000 characters, and both are cut to 4000 instead of being refused.
  expect(eventConnections[0]?.note).toHaveLength(4000);
  expect(narrativePlacements.some(({ writingPrompt }) => writingPrompt.length === 4000)).toBe(true);
});

test("scenes and beats of recorded chapters are decided by the commit of their chapter", () => {
  const { index, writes } = migrateMobileLongProject(oldNovel(2));
  const { narrativePlacements, foreshadowing, storyEvents, eventConnections } = index.plot;
  // With a commit for its chapter a scene is committed if it was told and missed if not. Without
  // one, a told scene is just written and has no commit id.
  expect(narrativePlacements.map(({ status, commitId }) => [status, commitId])).toEqual([
    ["committed", "commit_1"],
    ["missed", "commit_1"],
    ["written", null],
    ["missed", "commit_2"],
    ["written", null],
  ]);
  expect(foreshadowing).toMatchObject([{ status: "resolved", beats: { length: 4 } }]);
  // beat_2 was planned for a recorded chapter but verified by no commit, so it counts as missed
  // there. A verified beat is committed in its planned chapter if the verifying commit covers that
  // chapter, and otherwise moves to the checkpoint chapter of that commit.
  expect(foreshadowing[0]?.beats.map((b) => [b.id, b.chapterCardId, b.status])).toEqual([
    ["beat_4", "chapter_2", "committed"],
    ["beat_3", "chapter_4", "committed"],
    ["beat_2", "chapter_2", "missed"],
    ["beat_1", "chapter_1", "committed"],
  ]);
  expect(storyEvents[0]?.summary).toMatch(/^灯灭\n\n\uFEFFevent-1/);
  expect(eventConnections).toMatchObject([{ type: "overlaps", note: "对照：明暗" }]);

  const [first, second] = index.ledger.commits;
  expect([first?.sequence, second?.sequence]).toEqual([1, 2]);
  // The index holds only a reference to each commit record; the changes themselves are in a file
  // of their own among the writes.
  expect(JSON.parse(writes.get(first?.recordFile.path ?? "") ?? "")).toMatchObject({
    id: "commit_1",
    placementChanges: [{ placementId: "placement_1" }, { placementId: "placement_2" }],
    foreshadowingBeatChanges: [
      { beatId: "beat_4", note: "触点4" },
      { beatId: "beat_2", after: { status: "missed", commitId: "commit_1" } },
      { beatId: "beat_1" },
    ],
    continuityFiles: [{ fileId: "file_chapter_2:handoff" }],
  });
});

for (const version of [1, 2] as const) {
  const old = oldNovel(version, { chapters: 1, recorded: [[1]] });
  const { writes, index } = migrateMobileLongProject(old);
  // Old files under `long/` are expected to be gone from their places and to survive as copies
  // among the writes. The writes are spread last, so the new manifest replaces the old one at the
  // same path.
  const besideTheNovel = [...old].filter(([path]) => !path.startsWith("long/"));
  const migrated = Object.fromEntries([...besideTheNovel, ...writes]);

  testEveryFault(`after a stop, a novel of version ${version} is the old one or the new one`, {
    before: (device) => writeNovel(device, old),
    run: openNovel,
    after: async (device, confirmed) => {
      const found = await textsOf(device);
      // A confirmed run must have left the new novel. After a stop the complete old one is allowed
      // as well, but never a mixture of the two.
      expect(confirmed ? [migrated] : [Object.fromEntries(old), migrated]).toContainEqual(found);
      // Opening again completes whatever the fault prevented, and the result is the same as
      // without a fault.
      expect((await openNovel(device)).index).toEqual(index);
      expect(await textsOf(device)).toEqual(migrated);
    },
  });
}

testEveryFault("a reply that was being appended to an old novel gets there", {
  before: (device) =>
    writeNovel(
      device,
      new Map([
        ...oldNovel(1, { chapters: 1, recorded: [] }),
        ["transactions/append-intent.json", appendTo("body-1")],
      ]),
    ),
  run: openNovel,
  // The append names the old file of the body, but its text has to arrive at the new path. The
  // message in the chat follows too: its target `file_body-1` becomes `file_chapter_1:body`.
  after: async (device) => {
    const { index } = await openNovel(device);
    const texts = await textsOf(device);
    expect(texts[index.chapters[0]?.body.path ?? ""]).toBe("灯又亮了。");
    expect(JSON.parse(texts["conversation.json"] ?? "")).toMatchObject({
      messages: [{ id: "reply", generationTarget: { documentId: "file_chapter_1:body" } }],
    });
    // The intent is kept among the copies and gone from its own place, or the next start would
    // take it up again.
    expect(texts["long/mobile-legacy/transactions/append-intent.json"]).toBe(appendTo("body-1"));
    expect(texts).not.toHaveProperty(["transactions/append-intent.json"]);
  },
});

test("the last open chapter is still selected", async () => {
  const device = await deviceWith(oldNovel(2));
  const { novels, backend } = novelsOn(device);
  await openNovel(device);
  const open = {
    projectId: OLD_NOVEL_ID,
    workspaceType: "long",
    documentId: "file_body-4",
    documentPath: "long/旧/body-4.md",
    title: "第4章",
  } as const;
  // The selection still has the old id and path; both are replaced from the list of moved files,
  // while the title is carried over.
  const selection = await migrateLongSelection(backend, open);
  expect(selection).toMatchObject({ documentId: "file_chapter_4:body", title: "第4章" });
  expect((await novels.readDocument(selection)).content).toMatch(/^\uFEFFbody-4/);

  // None of these is redirected, and `toBe` demands the very same object back: a chapter already
  // in its new place, an old event file that has no entry in the list, a novel that has no list,
  // and a short work.
  for (const unmoved of [
    selection,
    { ...open, documentId: "file_event-1" },
    { ...open, projectId: "longbook_other" },
    { ...open, projectId: "book_a", workspaceType: "short" } as const,
  ]) {
    expect(await migrateLongSelection(backend, unmoved)).toBe(unmoved);
  }
});

test("libraries stay bound, and a chat that is damaged or stored in pieces stays as it is", () => {
  const inPieces = JSON.stringify({
    schemaVersion: 5,
    format: "quillmere.conversation",
    index: { hash: "a".repeat(64) },
  });
  const old = oldNovel(1).set("agent-resources.json", bindingsOf(OLD_NOVEL_ID));
  // `set` returns the same map, so each round replaces the chat of the round before. The three
  // stand for a chat stored in pieces, one cut off in the middle and valid JSON of the wrong
  // shape. No new chat among the writes means that the stored one is not replaced.
  for (const chat of [inPieces, '{"schemaVersion":4,"mess', "[]"]) {
    const { manifest, writes } = migrateMobileLongProject(old.set("conversation.json", chat));
    expect(manifest.linkedMaterialIdsByKind.plot).toEqual(["library-1"]);
    expect(writes.has("conversation.json")).toBe(false);
  }
});

/**
 * The first two messages come from the append recovery, which runs before the conversion; the
 * third comes from MovedFiles when a text is looked up that isn't there.
 */
const IDENTITY = "旧版长篇目录与清单身份不一致，已停止升级。";
const APPEND = "旧版长篇追加事务无法验证，已停止升级；原始数据保持完整。";
const MISSING = "旧版长篇缺少引用文件，已停止迁移。";

// Each row changes one file: `change` gets its text and returns the new one, or null to delete the
// file.
test.each<[fault: string, path: string, change: (text: string) => string | null, message: string]>([
  ["an index cut short", "long/index.json", (text) => text.slice(0, 900), "JSON"],
  [
    "an unknown arc",
    "long/index.json",
    (text) => text.replace(/"arcId":"arc_1"/, '"arcId":"arc_9"'),
    "Unknown arc.",
  ],
  [
    "an index of another novel",
    "long/index.json",
    (text) => text.replace(OLD_NOVEL_ID, "longbook_b"),
    IDENTITY,
  ],
  ["a missing chapter", "long/旧/reveals-2.md", () => null, MISSING],
  ["a missing ledger record", "long/ledger/record-1.json", () => null, MISSING],
  [
    "an open proposal",
    "transactions/agent-proposal-intent.json",
    () => "{}",
    "旧版长篇有未完成的智能体写回事务，请先用升级前版本完成恢复；原始数据保持完整。",
  ],
  [
    "a reply for a sealed file",
    "transactions/append-intent.json",
    () => appendTo("handoff-1"),
    APPEND,
  ],
  [
    "libraries of another novel",
    "agent-resources.json",
    () => bindingsOf("longbook_b"),
    "旧版长篇资源绑定身份不一致。",
  ],
])("an old novel with %s is refused and stays untouched", async (_, path, change, message) => {
  const old = oldNovel(1);
  // The transaction files don't exist in the fixture. They start from an empty text here and are
  // created by the `set` below.
  const text = change(old.get(path) ?? "");
  if (text === null) old.delete(path);
  else old.set(path, text);
  const device = await deviceWith(old);
  await expect(openNovel(device)).rejects.toThrow(message);
  // The comparison covers the whole novel, including the damaged file, so a refusal may not leave
  // a partial write or a copy behind.
  expect(await textsOf(device)).toEqual(Object.fromEntries(old));
});

/**
 * Gives each chapter as volume order and place in the volume, such as 2.1 for the first chapter of
 * the second volume.
 */
function placesInVolumes({ plot }: LongWorkspaceIndex): string[] {
  const volumes = new Map(plot.volumes.map(({ id, order }) => [id, order]));
  return plot.chapterCards.map((card) => `${volumes.get(card.volumeId)}.${card.narrativeOrder}`);
}

function openNovel(device: Platform) {
  return ensureDesktopLongProject(novelsOn(device), ROOT);
}

async function deviceWith(novel: ReadonlyMap<string, string>): Promise<Platform> {
  const device = memoryPlatform();
  await device.claimWorkspace();
  await writeNovel(device, novel);
  return device;
}

async function writeNovel(device: Platform, novel: ReadonlyMap<string, string>): Promise<void> {
  const { backend } = novelsOn(device);
  for (const [path, text] of novel) await backend.write(`${ROOT}/${path}`, text);
}

/** The novel's files as whoever opens it finds them. */
function textsOf(device: Platform): Promise<Record<string, string>> {
  // Recovery comes before the read and under the same lock, so a transaction that a fault cut
  // short is settled before its files are compared.
  return novelsOn(device).transactions.withLock(ROOT, async (files) => {
    await files.recoverLongProjectFiles();
    return Object.fromEntries(await files.readLongProjectFiles());
  });
}

/**
 * The stored intent for a reply to one old file: `body-1` gives the id `file_body-1` and the path
 * `long/旧/body-1.md`. Its conversation already contains the reply, and its content is the whole
 * text that the file shall have.
 */
function appendTo(document: string): string {
  const conversation: Conversation = parse(conversationSchema, {
    ...createEmptyConversation(TIME),
    messages: [
      {
        id: "reply",
        role: "assistant",
        content: "灯又亮了。",
        status: "complete",
        createdAt: TIME,
        appendedAt: TIME,
        generationTarget: {
          projectId: OLD_NOVEL_ID,
          workspaceType: "long",
          documentId: `file_${document}`,
        },
      },
    ],
  });
  return JSON.stringify({
    schemaVersion: 1,
    operationId: "operation_1",
    projectId: OLD_NOVEL_ID,
    workspaceType: "long",
    documentId: `file_${document}`,
    documentPath: `long/旧/${document}.md`,
    messageId: "reply",
    documentContent: "灯又亮了。",
    conversation,
    createdAt: TIME,
  });
}

/**
 * Bindings with one library for the plot. The project id is a parameter so that a test can give a
 * novel the bindings of another.
 */
function bindingsOf(projectId: string): string {
  const bindings = createEmptyAgentResourceBindings(projectId, "long", TIME);
  const linkedMaterialIdsByKind = { ...bindings.linkedMaterialIdsByKind, plot: ["library-1"] };
  return JSON.stringify({ ...bindings, linkedMaterialIdsByKind });
}
