import { type UserPreferences, userPreferencesSchema } from "@/domain/preferences/preferences";
import type { InstantNotes } from "@/platform/platform";
import { JournaledRecord } from "@/storage/files/journaled-record";
import type { WorkspaceBootstrap } from "./loads";

/** Journals changed preferences until they are saved. */
export class UnsavedPreferencesJournal extends JournaledRecord<UserPreferences> {
  constructor(notes: InstantNotes) {
    super(notes, "last-preferences", userPreferencesSchema);
  }

  /** Saves the journaled preferences, if any, and returns the loaded workspace with them. */
  async recover(
    opened: WorkspaceBootstrap,
    save: (preferences: UserPreferences) => Promise<void>,
  ): Promise<WorkspaceBootstrap> {
    const preferences = this.read();
    if (preferences === null) return opened;
    try {
      await save(preferences);
      return { ...opened, preferences };
    } catch {
      return opened; // dropped, like any change of the preferences that cannot be saved
    } finally {
      this.forget();
    }
  }
}
