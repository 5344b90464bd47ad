/*
 * Connects the managed models, free ones and those of the official site, with the store. Each
 * action runs under the gate that keeps other model changes out and works on the settings it finds
 * there. The service does the loading and saving; `apply` then puts the committed settings into
 * the store and moves the conversation off a model that is no longer available. The site's quota
 * figures belong to one key and one moment, so they are cleared whenever either may have changed.
 */
import type { WorkspaceGate } from "@/application/gate";
import type { Outcome } from "@/application/outcome";
import type { ConversationPersistence } from "@/application/saving/conversation-persistence";
import type { QuillmereService } from "@/application/service";
import type { StoreAccess } from "@/application/state";
import { withAvailableSelectedModel } from "@/domain/conversation/sessions";
import { QuillmereError } from "@/domain/core/app-error";
import type { ManagedSource } from "@/domain/models/managed/config";
import type { SiteQuotaMerge } from "@/domain/models/managed/quota-merge";
import type { ModelSettings } from "@/domain/models/settings";
import type { ManagedModelsCommit } from "@/services/models/managed/service";

/** None of these rejects. A failure is also in `lastError`. */
export interface ManagedModelActions {
  /** `key` is a new key for the site. */
  refreshManagedModels(source: ManagedSource, key?: string): Promise<Outcome>;
  setManagedModelEnabled(configId: string, enabled: boolean): Promise<Outcome>;
  /** Removes the site's models too. */
  clearSiteModelKey(): Promise<Outcome>;
  querySiteModelQuota(): Promise<Outcome>;
  /** `expected` are the settings, and so the receiving key, that the author had in view. */
  mergeSiteModelQuota(
    sourceKey: string,
    expected?: ModelSettings,
  ): Promise<Outcome<SiteQuotaMerge>>;
}

interface ManagedModelActionsOptions {
  readonly store: StoreAccess;
  readonly gate: WorkspaceGate;
  readonly service: Pick<QuillmereService, "managedModels">;
  readonly conversations: ConversationPersistence;
  now(): string;
}

export function createManagedModelActions({
  store: { get, set },
  gate,
  service: { managedModels },
  conversations,
  now,
}: ManagedModelActionsOptions): ManagedModelActions {
  // The settings are read inside the gate's callback, so a task sees those in force when it runs
  // and not those at the time of the click.
  const run = <T>(
    task: (settings: ModelSettings, beginWriting: () => Promise<void>) => Promise<T>,
  ) => gate.manageModels((beginWriting) => task(get().modelSettings, beginWriting));

  async function apply({ modelSettings, credentials }: ManagedModelsCommit): Promise<void> {
    const before = get().conversation;
    const conversation = withAvailableSelectedModel(before, modelSettings, now());
    const known = get().credentialConfiguredByModelId;
    // A commit reports only some of the flags. For each model its value wins, then the one already
    // known, then `false`; building from the new list drops the ids of removed models.
    const credentialConfiguredByModelId = Object.fromEntries(
      modelSettings.models.map(({ id }) => [id, credentials[id] ?? known[id] ?? false]),
    );
    set({ modelSettings, credentialConfiguredByModelId, conversation });
    // An unchanged conversation comes back as the same object and needs no write.
    if (conversation !== before) await conversations.persistConversationNow();
  }

  return {
    refreshManagedModels: (source, key) =>
      run(async (settings, beginWriting) => {
        if (source === "site") set({ siteModelQuota: null });
        // `beginWriting` is handed on and not awaited here, so the author can keep writing while
        // the lists are loading.
        await apply(await managedModels.refresh(settings, source, key, beginWriting));
      }),

    setManagedModelEnabled: (configId, enabled) =>
      run(async (settings, beginWriting) => {
        // There is no list to load first, so the writing phase begins at once.
        await beginWriting();
        await apply(await managedModels.setEnabled(settings, configId, enabled));
      }),

    clearSiteModelKey: () =>
      run(async (settings, beginWriting) => {
        await beginWriting();
        set({ siteModelQuota: null });
        await apply(await managedModels.clearSite(settings));
      }),

    querySiteModelQuota: () =>
      run(async (settings) => {
        // Cleared first, so that a failed query doesn't leave old figures looking current.
        set({ siteModelQuota: null });
        const siteModelQuota = await managedModels.queryQuota(settings);
        // Figures that belong to replaced settings are dropped, since the key may be another one
        // by now.
        if (get().modelSettings === settings) set({ siteModelQuota });
      }),

    mergeSiteModelQuota: (sourceKey, expected) =>
      run(async (settings) => {
        // Compared by identity: any replacement of the settings since the dialog opened refuses
        // the merge, so quota can't go to a key the author didn't see.
        if (expected !== undefined && expected !== settings) {
          throw new QuillmereError("configuration", "小站密钥配置已变化，请重新打开增加额度弹窗。");
        }
        // Works only with figures from an earlier query; with `null` the merge goes ahead to the
        // service.
        if (get().siteModelQuota?.unlimited) {
          throw new QuillmereError("configuration", "无限额度密钥不支持增加额度。");
        }
        const merge = await managedModels.mergeQuota(settings, sourceKey).catch((failure) => {
          set({ siteModelQuota: null }); // the transfer may have been made
          throw failure;
        });
        // The merge brings the new quota along, which saves a query, but it describes the key of
        // `settings` only.
        set({ siteModelQuota: get().modelSettings === settings ? merge.quota : null });
        return merge;
      }),
  };
}
