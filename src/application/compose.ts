import type { Platform } from "@/platform/platform";
import { DeviceFileTreeBackend } from "@/storage/files/device-file-tree-backend";
import { newTokens } from "@/storage/files/operation-ids";
import { CompositeWorkspaceRepository } from "@/storage/workspace/composite-workspace";
import { LastPreferences } from "@/storage/workspace/last-preferences";
import { LastWords } from "@/storage/workspace/last-words";
import { LegacyWorkspaceImportMarker } from "@/storage/workspace/legacy/legacy-import";
import { FileWorkspaceRepository } from "@/storage/workspace/legacy/legacy-workspace";
import { ProjectWorkspaceRepository } from "@/storage/workspace/project-workspace";
import { saveWhileAway } from "./saving/save-while-away";
import { QuillmereService } from "./service";
import { createStartupDiagnostics } from "./startup-diagnostics";
import { type AppStore, createAppStore } from "./store";

const TIDYING_PAUSE_MS = 100;

/** Builds the whole app over one device; the only place where its parts are joined. */
export function composeApp(platform: Platform): AppStore {
  const { clock, random, notes, clipboard, configuration, lifecycle } = platform;
  const now = () => new Date(clock.now()).toISOString();
  const markStartup = createStartupDiagnostics(configuration, clock);

  const backend = new DeviceFileTreeBackend(platform.files);
  const projects = new ProjectWorkspaceRepository({
    backend,
    clock,
    random,
    scheduleIdleWork: (step) => setTimeout(step, TIDYING_PAUSE_MS),
    markStartup,
  });
  const workspace = new CompositeWorkspaceRepository({
    backend,
    projects,
    legacy: new FileWorkspaceRepository({ backend, clock, random }),
    importMarker: new LegacyWorkspaceImportMarker(backend),
    now,
  });
  const service = new QuillmereService({
    claimWorkspace: () => platform.claimWorkspace(),
    workspace,
    lastWords: new LastWords({ notes, backend }),
    lastPreferences: new LastPreferences(notes),
    createToken: newTokens(clock, random),
    now,
  });

  const store = createAppStore({ service, clipboard, markStartup, createId: random.uuid, now });
  saveWhileAway(store, lifecycle);
  return store;
}
