import { sha256Hex, toHex, utf8Encode } from "@/domain/core/sha256";
import type { SyncRuntime } from "@/domain/sync/ports";
import type { Platform } from "@/platform/platform";

export function createSyncRuntime({
  random,
  clock,
  digests,
}: Pick<Platform, "random" | "clock" | "digests">): SyncRuntime {
  return {
    id: () => random.uuid(),
    now: () => new Date(clock.now()).toISOString(),
    hash: (text) => sha256Hex(utf8Encode(text)),
    hashNatively: async (text) => toHex(await digests.sha256(utf8Encode(text))),
  };
}
