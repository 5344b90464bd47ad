import { createLongProjectTemplate } from "@/domain/templates/novel-template";
import type { Platform } from "@/platform/platform";
import { CompositeWorkspaceRepository } from "@/storage/workspace/composite-workspace";
import { LegacyWorkspaceImportMarker } from "@/storage/workspace/legacy/import";
import { FileWorkspaceRepository } from "@/storage/workspace/legacy/workspace";
import { ProjectWorkspaceRepository } from "@/storage/workspace/project-workspace";
import { newStory } from "./books";
import { storageOn } from "./storage";

const NOW = "2026-01-01T08:00:00.000Z";

/** The whole workspace of a device, as a start of the app builds it. */
export function workspaceOn({ files, clock, random }: Platform): CompositeWorkspaceRepository {
  const { backend } = storageOn({ files, clock, random });
  const device = { backend, clock, random };
  return new CompositeWorkspaceRepository({
    backend,
    projects: new ProjectWorkspaceRepository({
      ...device,
      scheduleIdleWork: () => {},
      markStartup: () => {},
    }),
    legacy: new FileWorkspaceRepository(device),
    importMarker: new LegacyWorkspaceImportMarker(backend),
    now: () => NOW,
  });
}

export const newNovel = () =>
  createLongProjectTemplate({ projectId: "longbook_sea", title: "灯塔", genre: "悬疑", now: NOW });

/** A device with a short story and a novel, of which the novel's first chapter is open. */
export async function putWorks(device: Platform): Promise<void> {
  const workspace = workspaceOn(device);
  await workspace.bootstrap();
  await workspace.createProject(newStory());
  await workspace.createProject(newNovel());
}
