import { QuillmereError } from "@/domain/core/app-error";
import type { SecretStore } from "@/platform/platform";

/**
 * API keys in the device's secure store. Its errors never carry the device's own as their cause,
 * since that might quote the key.
 */
export class ApiKeyStore<Id> {
  constructor(
    protected readonly secrets: SecretStore,
    private readonly entryName: (id: Id) => string,
    private readonly failureTexts: Readonly<Record<"get" | "set" | "delete", string>>,
  ) {}

  getApiKey(id: Id): Promise<string | null> {
    return this.secrets.get(this.entryName(id)).catch(failWith(this.failureTexts.get));
  }

  /** An empty or absent key deletes the entry. */
  setApiKey(id: Id, key: string | null): Promise<void> {
    if (!key) return this.deleteApiKey(id);
    return this.secrets.set(this.entryName(id), key).catch(failWith(this.failureTexts.set));
  }

  deleteApiKey(id: Id): Promise<void> {
    return this.secrets.delete(this.entryName(id)).catch(failWith(this.failureTexts.delete));
  }
}

export function failWith(message: string): () => never {
  return () => {
    throw new QuillmereError("storage", message);
  };
}
