/*
 * Builds the storage for short stories and scripts on a given device, and the seeds to fill it
 * with. A template from the factories goes through the seed conversion and then into the
 * repository. Templates, conversations and the repository's clock share one fixed time, so stored
 * results can be compared exactly.
 */
import { createEmptyConversation } from "@/domain/conversation/conversation";
import {
  type BookTemplate,
  createScriptProjectTemplate,
  createShortProjectTemplate,
} from "@/domain/templates/book-template";
import type { Platform } from "@/platform/platform";
import { BookProjectRepository, type BookProjectSeed } from "@/storage/books/repository";
import { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import { storageOn } from "./files";

const NOW = "2026-01-01T08:00:00.000Z";

/** The short stories and scripts of a device, as the app has them after a start. */
export function booksOn(device: Pick<Platform, "files" | "clock" | "random">) {
  const files = {
    ...storageOn(device),
    corruptBackup: new CorruptFileBackup({
      backend: storageOn(device).backend,
      clock: device.clock,
    }),
    now: () => NOW,
  };
  return { ...files, books: new BookProjectRepository(files) };
}

/**
 * Shared by both factories, which differ in the template and the project id.
 */
const INPUT = { genre: "悬疑", now: NOW };

export const newStory = () =>
  createShortProjectTemplate({ ...INPUT, projectId: "book_rain", title: "雨夜" });
export const newScript = () =>
  createScriptProjectTemplate({ ...INPUT, projectId: "script_rain", title: "雨夜" });

/** What is handed to the storage: the records apart from the texts. */
export function seedOf(template: BookTemplate): BookProjectSeed {
  const { workspaceType, manifest, directories, initialDocument } = template;
  // A copy, so that the deletions below leave the template's own map whole.
  const files = new Map(template.files);
  // The manifest and the conversation are handed over as fields of their own, so their files must
  // not also be among the texts.
  files.delete("quillmere.json");
  files.delete("conversation.json");
  const conversation = createEmptyConversation(NOW);
  return { workspaceType, manifest, conversation, directories, files, initialDocument };
}
