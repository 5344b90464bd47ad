/*
 * Checks that lost blobs of the migrated root conversation come back from its archive, and that
 * the restore refuses other damage without touching the disk. Before each test an old-format
 * conversation is migrated on a fresh in-memory device, and the resulting files are kept in sound.
 * The tests then damage the disk and compare it with that snapshot, or with its state just before
 * the call.
 */
import { beforeEach, expect, test } from "vitest";
import { memoryPlatform } from "@/platform/memory/platform";
import { ConversationFileStore } from "@/storage/conversations/file-store";
import { storageOn, textsIn } from "../../../../tests/support/storage/files";
import { restoreMissingRootConversationBlobs } from "./recovery";

const PATH = "conversation.json";
const prompt = { id: "m", role: "user", content: "续写".repeat(900), status: "complete" };
const OLD = { schemaVersion: 1, messages: [{ ...prompt, createdAt: "t" }], updatedAt: "t" };

let storage: ReturnType<typeof storageOn>;
let manifest: string;
let sound: Record<string, string>;
beforeEach(async () => {
  const device = memoryPlatform();
  await device.claimWorkspace();
  storage = storageOn(device);
  await storage.backend.write(PATH, JSON.stringify(OLD));
  const files = new ConversationFileStore(storage);
  await files.write(PATH, (await files.read(PATH)).conversation);
  sound = await textsIn(storage.backend);
  manifest = sound[PATH] ?? "";
});

test("missing blobs of a migrated conversation are rebuilt from its archive", async () => {
  // The blob named by this hash is the archived source, which the rebuild reads, so it has to stay
  // on disk.
  const archived = JSON.parse(sound["conversation-migration.json"] ?? "").source.hash;
  const pieces = Object.keys(sound).filter(
    (path) => /-data/.test(path) && !path.includes(archived),
  );
  for (const piece of pieces) await storage.backend.delete(piece);
  expect(await restoreMissingRootConversationBlobs(storage, manifest)).toBe(true);
  expect(await textsIn(storage.backend)).toMatchObject(sound);
});

test("any other damage is left as it is", async () => {
  const { backend } = storage;
  const piece = Object.keys(sound).find((path) => sound[path]?.includes("activeSessionId")) ?? "";
  const cases = {
    "nothing is missing": async () => {},
    "a piece was changed": () => backend.write(piece, "{}"),
    "there is no archive": async () => {
      // With a piece gone there is something to rebuild, so the missing archive alone explains the
      // refusal.
      await backend.delete(piece);
      await backend.delete("conversation-migration.json");
    },
    "an append comes first": async () => {
      await backend.delete(piece);
      await backend.write("append-intent.json", "{}");
    },
  };
  for (const [name, damage] of Object.entries(cases)) {
    await damage();
    const before = await textsIn(backend);
    expect(await restoreMissingRootConversationBlobs(storage, manifest), name).toBe(false);
    expect(await textsIn(backend), name).toEqual(before);
    // This doesn't remove append-intent.json, which sound lacks, so the append case has to run
    // last.
    for (const [path, text] of Object.entries(sound)) await backend.write(path, text);
  }
});
