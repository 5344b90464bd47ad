import { type UserPreferences, userPreferencesSchema } from "@/domain/preferences/preferences";
import type { InstantNotes } from "@/platform/platform";
import { NotedRecord } from "@/storage/files/noted-record";
import type { WorkspaceBootstrap } from "./loads";

/** What the author has set, from the tap until it is saved. */
export class UnsavedPreferencesJournal extends NotedRecord<UserPreferences> {
  constructor(notes: InstantNotes) {
    super(notes, "last-preferences", userPreferencesSchema);
  }

  /** The workspace of a start, with the preferences whose save the app did not live to see. */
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
      return opened; // as every change that can't be saved, it drops out
    } finally {
      this.forget();
    }
  }
}
