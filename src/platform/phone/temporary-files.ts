import type { Directory, File } from "expo-file-system";

export function removeTemporary(entry: File | Directory): void {
  try {
    entry.delete();
  } catch {
    // It lies in the cache folder, which the system clears: no reason to fail.
  }
}
