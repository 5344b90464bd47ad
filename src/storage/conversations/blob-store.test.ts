import { expect, test } from "vitest";
import { sha256Hex, utf8Encode } from "@/domain/core/sha256";
import { memoryPlatform } from "@/platform/memory/platform";
import type { Platform } from "@/platform/platform";
import { faultyFiles, testEveryFault } from "../../../tests/support/disk/faults";
import { storageOn, textsIn } from "../../../tests/support/storage/files";
import { ConversationBlobStore } from "./blob-store";

const CHUNK = 16_384;
const LONG_TEXT = Array.from({ length: CHUNK }, (_, at) => `第${at}句。`).join("");

test("a text comes back unit for unit, from as many nodes as it needs", async () => {
  const device = await claimedDevice();
  const many = Array.from({ length: 129 }, (_, at) => String(at).padEnd(CHUNK, "字")).join("");
  const texts: [text: string, nodes: number][] = [
    ["", 1],
    ["字".repeat(CHUNK), 1],
    [`${"字".repeat(CHUNK)}尾`, 3],
    [`${"字".repeat(CHUNK - 1)}😀`, 3],
    [`\0"\\\n\ufeff\ud83d`.repeat(5000), 3],
    [many, 129 + 2 + 1],
  ];
  for (const [text, nodes] of texts) {
    const blobs = blobsOn(device);
    const written = new Set<string>();
    const read = new Set<string>();
    const reference = await blobs.put(text, written);
    expect((await blobs.read(reference, undefined, read)) === text).toBe(true);
    expect([written.size, read.size, (await blobs.references(reference)).size]).toEqual([
      nodes,
      nodes,
      nodes,
    ]);
  }
});

test("no character is cut in two", async () => {
  const device = await claimedDevice();
  await blobsOn(device).put(`${"字".repeat(CHUNK - 1)}😀`);
  const nodes = Object.values(await textsIn(storageOn(device).backend));
  expect(nodes).toContain('{"schemaVersion":1,"type":"text","text":"😀"}');
});

test("what is stored already is not written again", async () => {
  const device = await claimedDevice();
  const first = await blobsOn(device).put(LONG_TEXT);
  const files = faultyFiles(device.files);
  expect(await blobsOn({ ...device, files }).put(LONG_TEXT)).toEqual(first);
  expect(files.steps).toEqual([]);
});

test.each([
  ["changed", '{"schemaVersion":1,"type":"text","text":"空"}'],
  ["emptied", ""],
  ["zeroed", "\0".repeat(60)],
])(
  "a node that was %s is noticed, and replaced when its text is stored again",
  async (_, damaged) => {
    const device = await claimedDevice();
    const { backend } = storageOn(device);
    const blobs = blobsOn(device);
    const reference = await blobs.put("她推开门。");
    for (const store of [blobs, blobsOn(device)]) {
      await backend.write(blobs.nodePath(reference), damaged);
      await expect(store.read(reference)).rejects.toThrow("会话分块无法读取");
      await store.put("她推开门。");
      expect(await blobsOn(device).read(reference)).toBe("她推开门。");
    }
    expect(() => blobs.nodePath({ hash: reference.hash.toUpperCase() })).toThrow(
      "会话分块无法读取",
    );
  },
);

test("a small tree that stands for an endless text is refused", async () => {
  await expect(readRepeated("字".repeat(CHUNK), 4)).rejects.toThrow("会话分块无法读取");
});

test("a tree of endless nothing is read at once, unless it is too deep", async () => {
  expect(await readRepeated("", 32)).toBe("");
  await expect(readRepeated("", 33)).rejects.toThrow("会话分块无法读取");
});

/** Reads a tree in which each branch names the node below it as often as it can. */
async function readRepeated(leaf: string, height: number): Promise<string> {
  const device = await claimedDevice();
  const { writer } = storageOn(device);
  const blobs = blobsOn(device);
  let reference = await blobs.put(leaf);
  for (let level = 0; level < height; level += 1) {
    const children = Array.from({ length: 128 }, () => reference);
    const node = JSON.stringify({ schemaVersion: 1, type: "branch", children });
    reference = { hash: sha256Hex(utf8Encode(node)) };
    await writer.write(blobs.nodePath(reference), node);
  }
  return blobs.read(reference);
}

testEveryFault("a text is stored whole, or can be stored again", {
  run: (device) => blobsOn(device).put(LONG_TEXT.slice(0, CHUNK * 2)),
  after: async (device) => {
    const reference = await blobsOn(device).put(LONG_TEXT.slice(0, CHUNK * 2));
    expect(await blobsOn(device).read(reference)).toBe(LONG_TEXT.slice(0, CHUNK * 2));
  },
});

function blobsOn(device: Platform): ConversationBlobStore {
  return new ConversationBlobStore({
    ...storageOn(device),
    directory: "conversation-data",
  });
}

async function claimedDevice(): Promise<Platform> {
  const device = memoryPlatform();
  await device.claimWorkspace();
  return device;
}
