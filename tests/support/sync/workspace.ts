/*
 * Builds memory devices with a claimed workspace, and sync items for tests to work with. The items
 * come out of the app's own storage code: works are put on a device, a library gets one entry, and
 * the device's sync listing is read back. Two helpers then derive a changed copy of an item or
 * list its Markdown paths.
 */
import type { SyncItem } from "@/domain/sync/item";
import { memoryPlatform } from "@/platform/memory/platform";
import type { Platform } from "@/platform/platform";
import { appStorageOn, putWorks } from "../storage/workspace";

export async function claimedDevice(): Promise<Platform> {
  const device = memoryPlatform();
  await device.claimWorkspace();
  return device;
}

/** A story, a novel and a library with one entry, as another device offers them. */
export async function itemsOfAnotherDevice() {
  const device = await claimedDevice();
  await putWorks(device);
  const { projects, deviceSyncWorkspace } = appStorageOn(device);
  const { materials } = await projects.libraries.createLibrary({
    domain: "material",
    title: "人物",
    libraryType: "short",
    materialKind: "character",
  });
  await projects.libraries.createEntry({
    domain: "material",
    libraryId: materials[0]?.id ?? "",
    title: "守塔人",
    stageId: "character",
    content: "他不说话。",
  });
  // The items are told apart by their place in the listing alone, so another order would swap them
  // without an error.
  const [story, novel, library] = (await deviceSyncWorkspace.list()).items;
  if (!story || !novel || !library) throw new Error("The device lists too few items.");
  return { story, novel, library };
}

/** The item with files added or replaced, and without those given as null. */
export function withFiles(item: SyncItem, files: Record<string, string | null>): SyncItem {
  // Later entries win: with a.md and b.md present, null for a.md and a text for c.md leave b.md
  // and c.md. An empty text stays as a file.
  const merged = Object.entries({ ...item.files, ...files });
  const kept = merged.flatMap(([path, text]) => (text === null ? [] : [[path, text] as const]));
  return { ...item, files: Object.fromEntries(kept) };
}

export function markdownPaths({ files }: SyncItem): readonly string[] {
  return Object.keys(files).filter((path) => path.endsWith(".md"));
}
