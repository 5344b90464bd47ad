import { randomUUID } from "expo-crypto";
import { Directory, File } from "expo-file-system";
import { cacheDirectory } from "expo-file-system/legacy";
import { isAvailableAsync, shareAsync } from "expo-sharing";
import type { Sharing } from "@/platform/platform";
import { removeTemporary } from "./temporary-files";

/** The sheet may return before its receiver has read the file, as with a queued upload. */
const KEEP_MS = 24 * 60 * 60 * 1000;

/** The system's share sheet. The receiver sees the file's name, so each file gets its own folder. */
export const phoneSharing: Sharing = {
  isAvailable: isAvailableAsync,

  async shareFile({ name, bytes, mediaType, typeIdentifier, dialogTitle, temporaryFolderPrefix }) {
    const folderUri = `${cacheDirectory}${temporaryFolderPrefix}${Date.now()}-${randomUUID()}/`;
    const fileUri = folderUri + encodeURIComponent(name); // a name may hold "#" or "%"
    const folder = new Directory(folderUri);
    try {
      folder.create({ intermediates: true });
      removeExpiredFolders(temporaryFolderPrefix);
      new File(fileUri).write(bytes);
      await shareAsync(fileUri, { mimeType: mediaType, UTI: typeIdentifier, dialogTitle });
    } catch (failure) {
      removeTemporary(folder);
      throw failure;
    }
  },
};

function removeExpiredFolders(prefix: string): void {
  for (const entry of new Directory(`${cacheDirectory}`).list()) {
    if (!entry.name.startsWith(prefix)) continue;
    const createdAt = Number.parseInt(entry.name.slice(prefix.length), 10);
    if (Date.now() - createdAt > KEEP_MS) removeTemporary(entry);
  }
}
