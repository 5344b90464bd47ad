import type { SecretStore } from "@/platform/platform";
import { failWith } from "@/storage/api-keys/key-store";

const PASSWORD_ENTRY = "quillmere.device-sync.password.v1";

/** The WebDAV password, in the device's secure store. */
export class MobileSyncCredentialStore {
  constructor(private readonly secrets: SecretStore) {}

  get(): Promise<string | null> {
    return this.secrets.get(PASSWORD_ENTRY).catch(failWith("无法读取系统安全区中的网盘密码。"));
  }

  set(password: string): Promise<void> {
    return this.secrets
      .set(PASSWORD_ENTRY, password)
      .catch(failWith("无法保存网盘密码到系统安全区。"));
  }

  delete(): Promise<void> {
    return this.secrets.delete(PASSWORD_ENTRY).catch(failWith("无法清除系统安全区中的网盘密码。"));
  }
}
