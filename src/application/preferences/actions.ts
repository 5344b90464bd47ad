import type { DocumentPersistence } from "@/application/saving/document-persistence";
import type { QuillmereService } from "@/application/service";
import type { StoreAccess } from "@/application/state";
import { type AppError, QuillmereError, toAppError } from "@/domain/core/app-error";
import { parse, safeParse } from "@/domain/core/schema";
import {
  type BookCreationDefaults,
  bookCreationDefaultsSchema,
  type LongCreationDefaults,
  longCreationDefaultsSchema,
} from "@/domain/preferences/creation-defaults";
import {
  DEFAULT_USER_PREFERENCES,
  type UserPreferences,
  userPreferencesSchema,
} from "@/domain/preferences/preferences";

export type CreationDefaultsChange =
  | { readonly workspaceType: "short" | "script"; readonly defaults: BookCreationDefaults }
  | { readonly workspaceType: "long"; readonly defaults: LongCreationDefaults };

export interface PreferenceActions {
  /** Shows the change at once; completes when it is saved, and rolls it back when that fails. */
  updatePreferences(patch: Partial<UserPreferences>): Promise<void>;
  saveAppearance(appearance: UserPreferences["appearance"]): Promise<void>;
  /** Shows the change once it is saved. */
  saveWorkspaceCreationDefaults(change: CreationDefaultsChange): Promise<void>;
}

interface PreferenceChange {
  /** What is shown before it is saved. */
  readonly shown: Partial<UserPreferences>;
  apply(saved: UserPreferences): UserPreferences;
}

interface PreferenceActionsOptions {
  readonly store: StoreAccess;
  readonly service: Pick<QuillmereService, "preferences" | "preferencesJournal">;
  /** Whose automatic saving is switched on and off: of the open work, and of the open library. */
  readonly documents: readonly Pick<DocumentPersistence, "followAutoSave">[];
}

/**
 * Saves changes of the preferences one after another, each built on the last record that was saved.
 * So one that fails is rolled back alone, and those after it still hold.
 */
export function createPreferenceActions({
  store,
  service,
  documents,
}: PreferenceActionsOptions): PreferenceActions {
  let saved = DEFAULT_USER_PREFERENCES; // taken from the store when the queue is empty
  let waiting: readonly PreferenceChange[] = [];
  let lastSave: Promise<unknown> = Promise.resolve();

  const publish = (lastError: AppError | null) => {
    const before = store.get().preferences;
    const preferences: UserPreferences = Object.assign(
      { ...saved },
      ...waiting.map(({ shown }) => shown),
    );
    store.set({ preferences, lastError });
    if (preferences.autoSave === before.autoSave) return;
    for (const document of documents) document.followAutoSave(preferences.autoSave);
  };

  /** The app may be closed with the next tap, and must come back as it was set. */
  const setWaiting = (changes: readonly PreferenceChange[]) => {
    waiting = changes;
    if (waiting.length === 0) service.preferencesJournal.forget();
    else
      service.preferencesJournal.keep(waiting.reduce((record, { apply }) => apply(record), saved));
  };

  const save = async (change: PreferenceChange) => {
    let error: AppError | null = null;
    try {
      const next = parse(userPreferencesSchema, change.apply(saved));
      await service.preferences.savePreferences(next);
      saved = next;
    } catch (failure) {
      error = toAppError(failure);
      throw failure;
    } finally {
      setWaiting(waiting.filter((other) => other !== change));
      publish(error);
    }
  };

  const enqueue = (change: PreferenceChange): Promise<void> => {
    if (waiting.length === 0) saved = store.get().preferences;
    setWaiting([...waiting, change]);
    const saving = lastSave.then(() => save(change));
    lastSave = saving.catch(() => {}); // its caller gets the failure; the queue goes on
    return saving;
  };

  const updatePreferences = (patch: Partial<UserPreferences>) => {
    const saving = enqueue({ shown: patch, apply: (record) => ({ ...record, ...patch }) });
    publish(null);
    return saving;
  };

  return {
    updatePreferences,
    saveAppearance: (appearance) => updatePreferences({ appearance }),

    async saveWorkspaceCreationDefaults({ workspaceType, defaults }) {
      const checked =
        workspaceType === "long"
          ? safeParse(longCreationDefaultsSchema, defaults)
          : safeParse(bookCreationDefaultsSchema, defaults);
      if (!checked.success) {
        const refusal = new QuillmereError(
          "configuration",
          "默认结构无效，请检查名称、数量和启用状态。",
        );
        store.set({ lastError: refusal.detail });
        throw refusal;
      }
      await enqueue({
        shown: {},
        apply: (record) => ({
          ...record,
          workspaceCreationDefaults: {
            ...record.workspaceCreationDefaults,
            [workspaceType]: checked.output,
          },
        }),
      });
    },
  };
}
