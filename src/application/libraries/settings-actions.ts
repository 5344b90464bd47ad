/*
 * Loads and saves two independent kinds of library settings and puts the service's answer into the
 * store. Both loads pass through `gate.read`, both saves through `gate.runLibrary` under one
 * shared name. The service is awaited first, so the store changes only once it has succeeded.
 */
import type { Outcome } from "@/application/outcome";
import type { LibraryAgentSettings } from "@/domain/catalog/agent/settings";
import type { LibraryManagerSettings } from "@/domain/teams/manager-settings";
import type { LibraryContext } from "./context";
import type { LibraryState } from "./state";

export interface LibrarySettingsActions {
  loadLibrarySettings(): Promise<Outcome>;
  saveLibrarySettings(settings: LibraryAgentSettings): Promise<Outcome>;
  loadLibraryManagerSettings(): Promise<Outcome>;
  saveLibraryManagerSettings(settings: LibraryManagerSettings): Promise<Outcome>;
}

export function createLibrarySettingsActions({
  store,
  gate,
  service: { libraryManagement: libraries },
}: LibraryContext): LibrarySettingsActions {
  /** Loads write nothing, so that a page may ask for both kinds of settings at once. */
  const load = (read: () => Promise<Partial<LibraryState>>) =>
    gate.read(async () => store.set(await read()));
  // The store takes what the service returns, not the settings that were passed in. If the write
  // rejects, `set` is never reached and the earlier settings stay.
  const save = (write: () => Promise<Partial<LibraryState>>) =>
    gate.runLibrary("library-settings", async () => store.set(await write()));

  return {
    loadLibrarySettings: () =>
      load(async () => ({ librarySettings: await libraries.loadSettings() })),
    saveLibrarySettings: (settings) =>
      save(async () => ({ librarySettings: await libraries.saveSettings(settings) })),
    loadLibraryManagerSettings: () =>
      load(async () => ({ libraryManagerSettings: await libraries.loadManagerSettings() })),
    saveLibraryManagerSettings: (settings) =>
      save(async () => ({ libraryManagerSettings: await libraries.saveManagerSettings(settings) })),
  };
}
