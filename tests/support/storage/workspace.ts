import { type AppStorage, composeStorage } from "@/application/compose-storage";
import { createLongProjectTemplate } from "@/domain/templates/novel-template";
import type { Platform } from "@/platform/platform";
import { newStory } from "./books";

const NOW = "2026-01-01T08:00:00.000Z";

/** The whole storage of a device, as a start of the app builds it. */
export function appStorageOn(device: Platform): AppStorage {
  return composeStorage(device, { scheduleIdleWork: () => {}, markStartup: () => {} });
}

export const workspaceOn = (device: Platform) => appStorageOn(device).workspace;

export const newNovel = () =>
  createLongProjectTemplate({ projectId: "longbook_sea", title: "灯塔", genre: "悬疑", now: NOW });

/** A device with a short story and a novel, of which the novel's first chapter is open. */
export async function putWorks(device: Platform): Promise<void> {
  const workspace = workspaceOn(device);
  await workspace.bootstrap();
  await workspace.createProject(newStory());
  await workspace.createProject(newNovel());
}
