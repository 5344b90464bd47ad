import { isRecord } from "@/domain/core/is-record";
import { stableSyncJson } from "@/domain/sync/canonical-json";
import type { SyncItem } from "@/domain/sync/item";
import type { SyncIssue, SyncMetadata } from "@/domain/sync/metadata";
import type { SyncSecretSealer } from "@/domain/sync/ports";
import { SYNC_MODEL_SECRET_FILE } from "./item";

const MASK = "••••";
const SEALED = "sealed:v1:";

export function maskSyncSecret(secret: string): string {
  return secret.length >= 16 ? MASK + secret.slice(-4) : MASK;
}

/** The item as it may be shown: with its API key masked. */
function redactSyncItem(item: SyncItem | null): SyncItem | null {
  return withSecret(item, (text) => stableSyncJson({ apiKey: maskSyncSecret(apiKeyIn(text)) }));
}

export function redactSyncIssue(issue: SyncIssue): SyncIssue {
  return mapIssueItems(issue, redactSyncItem);
}

/** The metadata as it may be stored: each secret file is a reference into the vault. */
export function sealSyncMetadata(
  metadata: SyncMetadata,
  vault: SyncSecretSealer,
): Promise<SyncMetadata> {
  return replaceSecrets(metadata, async (text) =>
    text.startsWith(SEALED) ? text : SEALED + (await vault.seal(text)),
  );
}

/**
 * An item whose secret the vault has lost comes back without its secret file. Its baseline has then
 * seen nothing of the storage, so that the next sync fetches the key again.
 */
export async function openSyncMetadata(
  metadata: SyncMetadata,
  vault: SyncSecretSealer,
): Promise<SyncMetadata> {
  const opened = await replaceSecrets(metadata, async (text) =>
    text.startsWith(SEALED) ? vault.open(text.slice(SEALED.length)) : text,
  );
  const baselines = mapValues(opened.baselines, (baseline) => {
    const { item, revision } = baseline;
    const hadSecret = revision.files?.[SYNC_MODEL_SECRET_FILE] !== undefined;
    const isWhole = !hadSecret || secretOf(item) !== undefined;
    if (item?.kind !== "model-config" || isWhole) return baseline;
    return { item, revision: { ...revision, clock: {} } };
  });
  return { ...opened, baselines };
}

export function collectSealedRefs(metadata: SyncMetadata): ReadonlySet<string> {
  const sealed = [...secretsIn(metadata)].filter((text) => text.startsWith(SEALED));
  return new Set(sealed.map((text) => text.slice(SEALED.length)));
}

function apiKeyIn(secretFile: string): string {
  try {
    const file: unknown = JSON.parse(secretFile);
    return isRecord(file) && typeof file.apiKey === "string" ? file.apiKey : "";
  } catch {
    return ""; // nothing of a damaged file is shown
  }
}

async function replaceSecrets(
  metadata: SyncMetadata,
  replace: (text: string) => Promise<string | null>,
): Promise<SyncMetadata> {
  const replacements = new Map<string, string | null>();
  for (const text of secretsIn(metadata)) replacements.set(text, await replace(text));
  if (replacements.size === 0) return metadata;
  return mapMetadataItems(metadata, (item) =>
    withSecret(item, (text) => replacements.get(text) ?? null),
  );
}

function secretsIn(metadata: SyncMetadata): ReadonlySet<string> {
  const secrets = new Set<string>();
  mapMetadataItems(metadata, (item) => {
    const secret = secretOf(item);
    if (secret !== undefined) secrets.add(secret);
    return item;
  });
  return secrets;
}

function secretOf(item: SyncItem | null): string | undefined {
  return item?.kind === "model-config" ? item.files[SYNC_MODEL_SECRET_FILE] : undefined;
}

function withSecret(
  item: SyncItem | null,
  replace: (text: string) => string | null,
): SyncItem | null {
  const secret = secretOf(item);
  if (item === null || secret === undefined) return item;
  const text = replace(secret);
  if (text === secret) return item;
  const { [SYNC_MODEL_SECRET_FILE]: _, ...files } = item.files;
  return { ...item, files: text === null ? files : { ...files, [SYNC_MODEL_SECRET_FILE]: text } };
}

type ItemChange = (item: SyncItem | null) => SyncItem | null;

/** Changes every item that the metadata holds. Records whose item stays keep their identity. */
function mapMetadataItems(metadata: SyncMetadata, change: ItemChange): SyncMetadata {
  const changeHolder = holderChange(change);
  return {
    ...metadata,
    baselines: mapValues(metadata.baselines, changeHolder),
    ancestors: mapValues(metadata.ancestors, (ancestors) => ancestors.map(changeHolder)),
    history: metadata.history.map(changeHolder),
    pendingIssues: metadata.pendingIssues.map((issue) => mapIssueItems(issue, change)),
  };
}

function mapIssueItems(issue: SyncIssue, change: ItemChange): SyncIssue {
  return {
    ...issue,
    versions: issue.versions.map(holderChange(change)),
    local: change(issue.local),
    ...(issue.base !== undefined && { base: change(issue.base) }),
  };
}

function holderChange(change: ItemChange) {
  return <Holder extends { readonly item: SyncItem | null }>(holder: Holder): Holder => {
    const item = change(holder.item);
    return item === holder.item ? holder : { ...holder, item };
  };
}

function mapValues<T>(map: Readonly<Record<string, T>>, change: (value: T) => T) {
  return Object.fromEntries(Object.entries(map).map(([key, value]) => [key, change(value)]));
}
