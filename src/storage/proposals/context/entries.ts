/*
 * Gives listed objects one common entry shape, dropping further fields and filling in a default
 * description and status.
 */
import type { DirectorySnapshotEntry } from "@/domain/agent/directory-snapshot";

export type ListedObject = Pick<DirectorySnapshotEntry, "id" | "title" | "order">;

export function directoryEntry(
  { id, title, order }: ListedObject,
  description = "",
  status = "available",
): DirectorySnapshotEntry {
  return { id, title, order, description, status };
}
