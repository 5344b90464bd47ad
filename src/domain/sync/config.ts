import * as v from "valibot";
import { textSchema, trimmedTextSchema } from "@/domain/core/field-schemas";
import type { RecordOf } from "@/domain/core/schema";
import { syncIdSchema, syncPathSchema } from "./item";

const connectionFields = {
  /** Only chooses the form that the screen shows. */
  provider: v.picklist(["jianguoyun", "webdav"]),
  endpoint: v.pipe(textSchema(0, 2048), v.check(isPlainHttpsUrl, "Expected an HTTPS address.")),
  username: trimmedTextSchema(1, 512),
  /** The sync folder below the endpoint. */
  directory: v.optional(syncPathSchema, "QuillmereSync"),
  spaceId: v.optional(v.nullable(syncIdSchema), null),
};

/** How this device reaches its storage. The password is in the key store. */
export const syncConfigSchema = v.strictObject({
  schemaVersion: v.literal(1),
  ...connectionFields,
  deviceName: trimmedTextSchema(1, 80),
  excludedKeys: v.optional(v.array(textSchema(0, 1024)), () => []),
});
export type SyncConfig = RecordOf<typeof syncConfigSchema>;

/** What one device shows as a QR code, so that another can join its space. */
export const syncJoinCodeSchema = v.strictObject({
  schemaVersion: v.literal(1),
  kind: v.literal("quillmere.sync.join"),
  config: v.strictObject(connectionFields),
});
export type SyncJoinCode = RecordOf<typeof syncJoinCodeSchema>;

function isPlainHttpsUrl(text: string): boolean {
  try {
    const { protocol, username, password, search, hash } = new URL(text);
    return protocol === "https:" && !username && !password && !search && !hash;
  } catch {
    return false; // not an address at all
  }
}
