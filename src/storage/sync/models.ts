/*
 * Presents the author's own models as `model-config` sync items and writes received ones back.
 * Listing joins the settings with the key store; applying runs all changes inside one settings
 * update and then settles the keys of models whose address changed. The two `with…` functions wrap
 * a `SyncWorkspace`: one sends model items to the model sync and the rest to the wrapped port, the
 * other runs the metadata through `seal` before an initialisation.
 */
import { QuillmereError } from "@/domain/core/app-error";
import type { ModelSettings } from "@/domain/models/settings";
import { changesAddress } from "@/domain/models/settings-changes";
import { isModelKey, type SyncItem, syncKey } from "@/domain/sync/item";
import type { SyncMetadata } from "@/domain/sync/metadata";
import {
  applySyncedModelChanges,
  type SyncModelChange,
  withSyncKey,
} from "@/domain/sync/models/changes";
import { parseSyncModelEntry, syncedModelOf, syncModelConfigItem } from "@/domain/sync/models/item";
import type { SyncInventory, SyncInventoryIssue, SyncWorkspace } from "@/domain/sync/ports";
import type { SecureKeyStore } from "@/storage/models/key-store";

interface ModelSyncOptions {
  readonly settings: {
    readModelSettings(): Promise<ModelSettings>;
    updateModelSettings(change: (settings: ModelSettings) => Promise<ModelSettings>): Promise<void>;
  };
  readonly keys: Pick<SecureKeyStore, "getApiKey" | "setApiKey">;
  /** Whether other devices have the item from this one, or this one from them. */
  wasSynced(key: string): Promise<boolean>;
}

export interface MobileModelSync {
  listSyncModels(): Promise<SyncInventory>;
  /** All changes in one update of the settings. */
  applySyncedModels(changes: readonly SyncModelChange[]): Promise<void>;
}

/** A model that gets another address and another key. It has no key until the address is stored. */
interface ModelMove {
  readonly id: string;
  readonly before: ModelSettings;
  readonly previous: string | null;
  readonly next: string | null;
}

/** The author's own models with their API keys. Managed models never sync. */
export function createMobileModelSync({
  settings,
  keys,
  wasSynced,
}: ModelSyncOptions): MobileModelSync {
  return {
    async listSyncModels() {
      const items: SyncItem[] = [];
      const issues: SyncInventoryIssue[] = [];
      for (const model of (await settings.readModelSettings()).models) {
        if (model.managed) continue;
        // A failed read becomes `undefined`, which stays distinct from `null`, a key store answer
        // that was read properly. Only `undefined` leads to the message about an unreadable key.
        const apiKey = await keys.getApiKey(model.id).catch(() => undefined);
        const isReadable = apiKey !== undefined;
        const entry = isReadable ? withSyncKey(syncedModelOf(model), apiKey) : null;
        const key = syncKey({ kind: "model-config", id: model.id });
        if (entry !== null) {
          items.push(syncModelConfigItem(entry.model, entry.apiKey));
        } else if (await wasSynced(key)) {
          // Left out silently, it would be published as deleted.
          const message = isReadable
            ? "此模型的配置或 API Key 超出同步限制，本次不参与同步。"
            : "无法读取此模型的 API Key，本次不参与同步。请重新填写。";
          issues.push({ key, title: model.label, message });
        }
      }
      return { items, issues };
    },

    async applySyncedModels(changes) {
      // Without changes neither the settings nor the keys are touched.
      if (changes.length === 0) return;
      const moves: ModelMove[] = [];
      try {
        await settings.updateModelSettings(async (stored) => {
          const currentKeys = new Map<string, string | null>();
          // All current keys are read before the first is written, so a key that can't be read
          // rejects the update while nothing has changed yet. Unlike in the listing, the failure
          // is not caught.
          for (const { id } of changes) currentKeys.set(id, await keys.getApiKey(id));
          const changed = applySyncedModelChanges(stored, changes, currentKeys);
          for (const [id, next] of changed.keys) {
            const previous = currentKeys.get(id) ?? null;
            // Only a change of both key and address is a move. A new key for the same address is
            // written at once, and an unchanged key stays in place even if the address changes.
            const isMove = next !== previous && changesAddress(stored, changed.settings, id);
            // Recorded before the key is cleared, so the `finally` block settles this model even
            // if clearing it or a later step throws.
            if (isMove) moves.push({ id, before: stored, previous, next });
            // With the key cleared, neither the old address can be used with the new key nor the
            // new address with the old one while the settings are being written.
            await keys.setApiKey(id, isMove ? null : next);
          }
          return changed.settings;
        });
      } finally {
        // A write that fails may still have replaced the file, so the file decides.
        for (const { id, before, previous, next } of moves) {
          // Say a model moves from address A with key k1 to address B with key k2. If the settings
          // read back hold B, k2 is stored; if they still hold A, k1 is put back.
          const hasMoved = changesAddress(before, await settings.readModelSettings(), id);
          await keys.setApiKey(id, hasMoved ? next : previous);
        }
      }
    },
  };
}

/** Adds the models to a workspace of projects, so that the engine sees one list of items. */
export function withModelConfigSync(port: SyncWorkspace, models: MobileModelSync): SyncWorkspace {
  return {
    recover: () => port.recover(),

    async list() {
      const [projects, own] = [await port.list(), await models.listSyncModels()];
      return {
        ...projects,
        items: [...projects.items, ...own.items],
        issues: [...projects.issues, ...own.issues],
      };
    },

    async validate(item) {
      if (isModel(item)) parseSyncModelEntry(item);
      else await port.validate(item);
    },

    async apply(key, expected, next) {
      if (!isModelKey(key)) return port.apply(key, expected, next);
      // A deletion has no `next`, so its id comes from `expected`. Both being null names no model
      // and is refused, as is a side whose own key differs from `key`.
      const target = next ?? expected;
      if (target === null || [expected, next].some((item) => item && syncKey(item) !== key)) {
        throw new QuillmereError("protocol", "同步目标不一致。");
      }
      await models.applySyncedModels([
        {
          id: target.id,
          expected: expected && parseSyncModelEntry(expected),
          next: next && parseSyncModelEntry(next),
        },
      ]);
    },

    separate: (key) => port.separate(key),

    initialization: {
      inspect: () => port.initialization.inspect(),
      async replace(items, ...rest) {
        // Models go first, so if they fail the projects' replacement never starts. These changes
        // carry no `expected`, and local models absent from `items` get no change.
        await models.applySyncedModels(
          items.filter(isModel).map((item) => ({ id: item.id, next: parseSyncModelEntry(item) })),
        );
        const projects = items.filter((item) => !isModel(item));
        await port.initialization.replace(projects, ...rest);
      },
    },
  };
}

/** An initialisation writes the metadata file itself, and no API key may stand in it. */
export function withSealedInitialization(
  port: SyncWorkspace,
  seal: (metadata: SyncMetadata) => Promise<SyncMetadata>,
): SyncWorkspace {
  const { initialization } = port;
  return {
    ...port,
    initialization: {
      ...initialization,
      // `seal` finishes before the wrapped `replace` is called, so if it fails nothing has been
      // replaced.
      replace: async (items, metadata, ...rest) =>
        initialization.replace(items, await seal(metadata), ...rest),
    },
  };
}

function isModel({ kind }: SyncItem): boolean {
  return kind === "model-config";
}
