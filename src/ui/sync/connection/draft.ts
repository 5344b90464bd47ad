import { safeParse } from "@/domain/core/schema";
import { type SyncConfig, type SyncJoinCode, syncJoinCodeSchema } from "@/domain/sync/config";

export const JIANGUOYUN_ENDPOINT = "https://dav.jianguoyun.com/dav/";
export const JIANGUOYUN_PASSWORD_HELP = "https://help.jianguoyun.com/?p=2064";

export const DEFAULT_CONNECTION_DRAFT: SyncConfig = {
  schemaVersion: 1,
  provider: "jianguoyun",
  endpoint: JIANGUOYUN_ENDPOINT,
  username: "",
  directory: "QuillmereSync",
  spaceId: null,
  deviceName: "我的手机",
  excludedKeys: [],
};

/** The settings in a scanned text, or null when it is no join code. */
export function readJoinCode(text: string): SyncJoinCode["config"] | null {
  try {
    const code = safeParse(syncJoinCodeSchema, JSON.parse(text));
    return code.success ? withShownAddress(code.output.config) : null;
  } catch {
    return null; // not JSON
  }
}

/**
 * The form hides the address of 坚果云, so settings that name another host are those of another
 * WebDAV server, whatever they say. Else a forged join code would get the password and the works.
 */
export function withShownAddress<T extends Pick<SyncConfig, "provider" | "endpoint">>(
  config: T,
): T {
  const isJianguoyun = new URL(config.endpoint).href === JIANGUOYUN_ENDPOINT;
  return { ...config, provider: isJianguoyun ? config.provider : "webdav" };
}
