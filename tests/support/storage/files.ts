/*
 * Wires the file layer that the other storage helpers build on, and reads a whole tree back for
 * comparison. The writer and the corrupt-file backup share one backend, so both work on the same
 * device files.
 */
import type { Platform } from "@/platform/platform";
import { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import { DeviceFileTreeBackend } from "@/storage/files/backend/device-file-tree-backend";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { CorruptFileBackup } from "@/storage/files/corrupt-file-backup";
import { operationIds } from "@/storage/files/operation-ids";

/** The workspace's files on a device, as the app has them. */
export function storageOn({ files, clock, random }: Pick<Platform, "files" | "clock" | "random">) {
  const backend = new DeviceFileTreeBackend(files);
  const createOperationId = operationIds(clock, random);
  const writer = new AtomicFileWriter({ backend, createOperationId });
  const corruptBackup = new CorruptFileBackup({ backend, clock });
  return { backend, writer, createOperationId, corruptBackup };
}

/** Every file of a folder with its text, by its path. */
export async function textsIn(
  backend: FileTreeBackend,
  folder = "",
): Promise<Record<string, string>> {
  // Subfolders are merged into one flat record. A listed path is passed on as it is, both to read
  // and to list deeper, so keys are full paths and not names within the folder. An empty folder
  // leaves no trace in the result.
  const texts: Record<string, string> = {};
  for (const { path, kind } of await backend.listStrict(folder)) {
    if (kind === "directory") Object.assign(texts, await textsIn(backend, path));
    else texts[path] = await backend.read(path);
  }
  return texts;
}
