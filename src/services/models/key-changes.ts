import { QuillmereError } from "@/domain/core/app-error";
import type { ModelSettings } from "@/domain/models/settings";
import { changesAddress } from "@/domain/models/settings-changes";
import type { SecureKeyStore } from "@/storage/models/key-store";
import { type ModelSettingsRepository, replaceModelSettings } from "./settings-repository";

/** Null and "" stand for no key. */
export interface KeyChange {
  readonly id: string;
  /** Undefined when it can't be read: it can be replaced, but not restored. */
  readonly previous: string | null | undefined;
  readonly next: string | null;
}

interface SettingsChange {
  readonly repository: ModelSettingsRepository;
  readonly previous: ModelSettings;
  readonly next: ModelSettings;
  /** What the author reads after a failure that changed nothing. */
  readonly rolledBackText: string;
}

/** Undefined for a key that can't be read, which must not keep it from being replaced. */
export function readableKey(
  keys: SecureKeyStore,
  configId: string,
): Promise<string | null | undefined> {
  return keys.getApiKey(configId).catch(() => undefined);
}

/**
 * Writes the keys one by one and then the settings. A failure restores both. A model that moves to
 * another address gets its key last: killed in between, the app must send no key to the wrong one.
 */
export async function changeKeysAndSave(
  keys: SecureKeyStore,
  changes: readonly KeyChange[],
  { repository, previous, next, rolledBackText }: SettingsChange,
): Promise<void> {
  const moving = changes.filter(({ id }) => changesAddress(previous, next, id));
  const touched: KeyChange[] = [];
  let haveMoved = false;
  try {
    for (const change of changes) {
      touched.push(change); // first, since a write that fails may still have changed the entry
      await keys.setApiKey(change.id, moving.includes(change) ? null : change.next);
    }
    await replaceModelSettings(repository, previous, next);
    haveMoved = true;
    for (const { id, next } of moving) await keys.setApiKey(id, next);
  } catch (cause) {
    const isBack = !haveMoved || (await moveBack(keys, moving, repository, previous));
    const restorable = isBack ? touched : touched.filter((change) => !moving.includes(change));
    const isLost = touched.some(
      (change) => change.previous === undefined && (moving.includes(change) || !change.next),
    );
    const isRestored = (await restoreKeys(keys, restorable)) && isBack && !isLost;
    const message = isRestored ? rolledBackText : "模型密钥恢复失败，请重新添加密钥后重试。";
    throw new QuillmereError("storage", message, { cause });
  }
}

/** Tells whether the previous addresses are stored again, which the previous keys may not precede. */
async function moveBack(
  keys: SecureKeyStore,
  moved: readonly KeyChange[],
  repository: ModelSettingsRepository,
  previous: ModelSettings,
): Promise<boolean> {
  for (const { id } of moved) await keys.deleteApiKey(id).catch(() => {}); // restored next
  return repository.saveModelSettings(previous).then(
    () => true,
    () => false,
  );
}

/** Restores as many as it can, last first, and tells whether those were all. */
async function restoreKeys(keys: SecureKeyStore, touched: readonly KeyChange[]): Promise<boolean> {
  let allRestored = true;
  for (const { id, previous } of touched.toReversed()) {
    if (previous === undefined) continue;
    await keys.setApiKey(id, previous).catch(() => {
      allRestored = false;
    });
  }
  return allRestored;
}
