import { BrowserFiles } from "@/platform/browser/files";
import { resultOf, WorkspaceDatabase } from "@/platform/browser/workspace-database";

const NOTES = Array.from({ length: 1000 }, (_, at) => `works/novel/chapters/${at}.md`);
const NOTE = "他推开门，屋里没有人。".repeat(50);
/** Different each time, since shared pieces would not be written again. */
const largeText = () => `他推开门，${crypto.randomUUID().slice(0, 6)}`.repeat(1_200_000);

const database = new WorkspaceDatabase("bench");
await database.claim();
const files = new BrowserFiles(database);

const opening = indexedDB.open("bare", 1);
opening.onupgradeneeded = () => opening.result.createObjectStore("texts");
const bare = await resultOf(opening);

/** The baseline: storing a text in IndexedDB directly. */
function putBare(name: string, text: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const transaction = bare.transaction("texts", "readwrite");
    transaction.objectStore("texts").put(text, name);
    transaction.oncomplete = () => resolve();
    transaction.onabort = () => reject(transaction.error);
  });
}

export const tasks = {
  async saveNotes() {
    for (const name of NOTES) await files.writeText(name, NOTE);
  },
  async saveNotesBare() {
    for (const name of NOTES) await putBare(name, NOTE);
  },
  async saveAndReadLarge() {
    await files.writeText("large.json", largeText());
    await files.readText("large.json");
  },
  async saveAndReadLargeBare() {
    await putBare("large.json", largeText());
    await resultOf(bare.transaction("texts").objectStore("texts").get("large.json"));
  },
};

export type BrowserTasks = typeof tasks;
