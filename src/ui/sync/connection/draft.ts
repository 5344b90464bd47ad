import { safeParse } from "@/domain/core/schema";
import { type SyncConfig, type SyncJoinCode, syncJoinCodeSchema } from "@/domain/sync/config";
import { hostOf } from "@/domain/web-search/urls";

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

/** Names the whole host: the field cuts off its end, which is the part that says whose it is. */
export function receiverNote(endpoint: string): string | null {
  const host = hostOf(endpoint);
  if (host === undefined) return null;
  const note = `密码和作品会发往 ${host}，请核对这是不是你的网盘。`;
  // The phone leaves the letters of other alphabets as they are, and some look like Latin ones.
  const isLatin = /^[\x20-\x7e]*$/.test(host);
  return isLatin ? note : `${note}域名里有非英文字符，可能是仿冒的。`;
}
