import { parse } from "@/domain/core/schema";
import { stableSyncJson } from "@/domain/sync/canonical-json";
import { type SyncConfig, syncConfigSchema, syncJoinCodeSchema } from "@/domain/sync/config";
import { newSyncMetadata, type SyncMetadata, UNSYNCED_STATE } from "@/domain/sync/metadata";
import type { SyncSpace } from "@/domain/sync/remote-records";
import type { SyncEngineOptions, SyncRunState } from "./options";
import { SyncRemote } from "./remote";

/** Creates the metadata, and with it this device's id, on first use. */
export async function loadSyncMetadata(options: SyncEngineOptions): Promise<SyncMetadata> {
  const stored = await options.metadata.read();
  if (stored !== null) return stored;
  const metadata = newSyncMetadata(options.runtime.id());
  await options.metadata.write(metadata);
  return metadata;
}

export type JoinedSyncConfig = SyncConfig & { readonly spaceId: string };

/** The settings of a device that has chosen its space. */
export function joinedConfig({ config }: SyncMetadata): JoinedSyncConfig {
  if (!config?.spaceId) throw new Error("请先连接并选择同步空间。");
  return { ...config, spaceId: config.spaceId };
}

export async function connectedSyncRemote(
  { credentials, transport, runtime, packs }: SyncEngineOptions,
  config: SyncConfig,
  signal?: AbortSignal,
): Promise<SyncRemote> {
  const password = await readablePassword({ credentials });
  if (!password) throw new Error("请在连接设置中重新填写应用密码。");
  return new SyncRemote(transport(config, password), runtime, signal, packs);
}

export function reportFileProgress(remote: SyncRemote, state: SyncRunState): void {
  remote.setFileProgress((filesCompleted, filesTotal) => {
    state.progress = { ...state.progress, filesCompleted, filesTotal };
  });
}

/** Undefined when it can't be read: the author has to type it again. */
export function readablePassword({
  credentials,
}: Pick<SyncEngineOptions, "credentials">): Promise<string | null | undefined> {
  return credentials.get().catch(() => undefined);
}

/** Tests the storage, and only then saves the settings and the password. Returns its spaces. */
export async function connectSync(
  options: SyncEngineOptions,
  input: SyncConfig,
  givenPassword: string,
): Promise<readonly SyncSpace[]> {
  const { credentials } = options;
  const config = parse(syncConfigSchema, input);
  const metadata = await ownMetadata(options);
  // The saved password never goes to another server or account.
  const password =
    givenPassword || (isSameAccount(metadata.config, config) && (await readablePassword(options)));
  if (!password) throw new Error("请填写应用密码。");

  const transport = options.transport(config, password);
  await transport.test();
  const spaces = await new SyncRemote(transport, options.runtime).spaces();

  const previousPassword = await readablePassword(options);
  await credentials.set(password);
  try {
    await options.metadata.write(withConnection(metadata, config, spaces));
  } catch (failure) {
    await (previousPassword ? credentials.set(previousPassword) : credentials.delete());
    throw failure;
  }
  return spaces;
}

/**
 * A phone-to-phone transfer brings the files along, but not the password. The old phone may go on
 * syncing, so this one needs an id of its own: two devices under one would hide each other's commits.
 */
async function ownMetadata(options: SyncEngineOptions): Promise<SyncMetadata> {
  const metadata = await loadSyncMetadata(options);
  const isTransferred = metadata.config !== null && (await readablePassword(options)) === null;
  return isTransferred
    ? { ...metadata, deviceId: options.runtime.id(), published: null }
    : metadata;
}

/** Changes what needs no new connection: the device's name and the excluded keys. */
export async function configureSync(
  options: SyncEngineOptions,
  metadata: SyncMetadata,
  input: SyncConfig,
): Promise<SyncConfig> {
  const config = parse(syncConfigSchema, input);
  if (!isSameFolder(metadata.config, config) || metadata.config?.provider !== config.provider) {
    throw new Error("修改连接请重新验证网盘。");
  }
  await options.metadata.write({ ...metadata, config });
  return config;
}

export function syncJoinCode(config: SyncConfig): string {
  const { provider, endpoint, username, directory, spaceId } = config;
  if (spaceId === null) throw new Error("请先建立或加入同步空间。");
  const code = {
    schemaVersion: 1,
    kind: "quillmere.sync.join",
    config: { provider, endpoint, username, directory, spaceId },
  };
  return stableSyncJson(parse(syncJoinCodeSchema, code));
}

function withConnection(
  metadata: SyncMetadata,
  config: SyncConfig,
  spaces: readonly SyncSpace[],
): SyncMetadata {
  if (isSameFolder(metadata.config, config)) return { ...metadata, config };
  // Uploads into a space that this storage doesn't list could never be found by another device.
  const spaceId = spaces.some(({ id }) => id === config.spaceId) ? config.spaceId : null;
  return { ...metadata, ...UNSYNCED_STATE, config: { ...config, spaceId } };
}

function isSameAccount(stored: SyncConfig | null, config: SyncConfig): boolean {
  return stored?.endpoint === config.endpoint && stored.username === config.username;
}

function isSameFolder(stored: SyncConfig | null, config: SyncConfig): boolean {
  return (
    isSameAccount(stored, config) &&
    stored?.directory === config.directory &&
    stored.spaceId === config.spaceId
  );
}
