import type { SecretStore } from "@/platform/platform";
import { resultOf, type WorkspaceDatabase } from "./workspace-database";

interface SealedSecret {
  readonly nonce: Uint8Array<ArrayBuffer>;
  readonly sealed: ArrayBuffer;
}

/** Where the key lies, beside secrets that all have text names. */
const KEY = 0;

/** Encrypts each secret with a key that the browser keeps and never hands out, not even to us. */
export class BrowserSecrets implements SecretStore {
  private readonly database: WorkspaceDatabase;

  constructor(database: WorkspaceDatabase) {
    this.database = database;
  }

  async get(name: string): Promise<string | null> {
    const kept = await this.database.read("secrets", (store) =>
      resultOf<SealedSecret | undefined>(store.get(name)),
    );
    if (kept === undefined) return null;
    const key = await this.sealingKey();
    // What its key can't open is lost for good, and reads as absent as it does on a phone.
    const secret = await crypto.subtle
      .decrypt(cipher(name, kept.nonce), key, kept.sealed)
      .catch(() => null);
    return secret && new TextDecoder("utf-8", { ignoreBOM: true }).decode(secret);
  }

  async set(name: string, secret: string): Promise<void> {
    const nonce = crypto.getRandomValues(new Uint8Array(12));
    const sealed = await crypto.subtle.encrypt(
      cipher(name, nonce),
      await this.sealingKey(),
      new TextEncoder().encode(secret),
    );
    const kept: SealedSecret = { nonce, sealed };
    await this.database.change("secrets", (store) => resultOf(store.put(kept, name)));
  }

  delete(name: string): Promise<void> {
    return this.database.change("secrets", (store) => resultOf(store.delete(name)));
  }

  private async sealingKey(): Promise<CryptoKey> {
    const kept = await this.database.read("secrets", keyIn);
    if (kept !== undefined) return kept;
    const algorithm = { name: "AES-GCM", length: 256 };
    let key = await crypto.subtle.generateKey(algorithm, false, ["encrypt", "decrypt"]);
    await this.database.change("secrets", async (store) => {
      // Two first secrets at once make two keys: the first that is stored seals both.
      key = (await keyIn(store)) ?? key;
      await resultOf(store.put(key, KEY));
    });
    return key;
  }
}

function keyIn(store: IDBObjectStore): Promise<CryptoKey | undefined> {
  return resultOf(store.get(KEY));
}

/** Binding the name keeps one entry from being passed off as another. */
function cipher(name: string, nonce: Uint8Array<ArrayBuffer>): AesGcmParams {
  return { name: "AES-GCM", iv: nonce, additionalData: new TextEncoder().encode(name) };
}
