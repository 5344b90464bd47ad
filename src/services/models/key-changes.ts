import { QuillmereError } from "@/domain/core/app-error";
import type { SecureKeyStore } from "@/storage/models/key-store";

/** Null and "" stand for no key. */
export interface KeyChange {
  readonly id: string;
  readonly previous: string | null;
  readonly next: string | null;
}

/** Writes the keys one by one and then saves the settings. A failure restores the keys. */
export async function changeKeysAndSave(
  keys: SecureKeyStore,
  changes: readonly KeyChange[],
  save: () => Promise<void>,
  rolledBackText: string,
): Promise<void> {
  const touched: KeyChange[] = [];
  try {
    for (const change of changes) {
      touched.push(change); // first, since a write that fails may still have changed the entry
      await keys.setApiKey(change.id, change.next);
    }
    await save();
  } catch (cause) {
    const isRestored = await restoreKeys(keys, touched);
    const message = isRestored ? rolledBackText : "模型密钥恢复失败，请重新添加密钥后重试。";
    throw new QuillmereError("storage", message, { cause });
  }
}

/** Restores as many as it can, last first, and tells whether those were all. */
async function restoreKeys(keys: SecureKeyStore, touched: readonly KeyChange[]): Promise<boolean> {
  let allRestored = true;
  for (const { id, previous } of touched.toReversed()) {
    await keys.setApiKey(id, previous).catch(() => {
      allRestored = false;
    });
  }
  return allRestored;
}
