/*
 * Builds the functions that produce session headers for two kinds of service. Each factory decides
 * once, from the model's settings, whether its service applies, and otherwise returns a function
 * that yields undefined. The made-up id belongs to the returned function, so a caller has to keep
 * that function for requests without an id to share one.
 */
import { once } from "@/domain/core/once";
import { normalizeProviderId } from "@/domain/models/providers";
import type { CustomModelConfig } from "@/domain/models/settings";
import type { Random } from "@/platform/platform";

/** The headers that tie a request to its conversation; nothing for a service that wants none. */
export type SessionHeaders = (sessionId?: string) => Record<string, string> | undefined;

type UuidSource = Pick<Random, "uuid">;
type Service = Pick<CustomModelConfig, "provider" | "baseUrl">;

const OPENCODE_PROVIDERS = ["opengo", "opencode", "opencode-go", "opencode-zen"];
const OPENCODE_HOST = "opencode.ai";

export function createSiteSessionHeaders(
  { managed }: Pick<CustomModelConfig, "managed">,
  random: UuidSource,
): SessionHeaders {
  if (managed?.source !== "site") return () => undefined;
  const idOf = sessionIds(random);
  return (sessionId) => ({ "X-Quillmere-Session-ID": idOf(sessionId) });
}

export function createOpenCodeRequestHeaders(service: Service, random: UuidSource): SessionHeaders {
  if (!isOpenCodeEndpoint(service)) return () => undefined;
  const idOf = sessionIds(random);
  return (sessionId) => ({ "x-opencode-session": idOf(sessionId), "User-Agent": "Quillmere-App" });
}

/** Requests without a session id share one that is made up for them. */
function sessionIds(random: UuidSource): (sessionId?: string) => string {
  const ownId = once(() => random.uuid());
  // Uses || and not ??, so an id of nothing but spaces, empty once trimmed, also falls back to the
  // made-up one.
  return (sessionId) => sessionId?.trim() || ownId();
}

function isOpenCodeEndpoint({ provider, baseUrl }: Service): boolean {
  // A known provider name is enough, whatever the base URL says.
  if (OPENCODE_PROVIDERS.includes(normalizeProviderId(provider))) return true;
  try {
    const { hostname, pathname } = new URL(baseUrl);
    // The path must be /zen itself or lie below it: /zen/v1 matches, /zenith does not.
    return hostname === OPENCODE_HOST && /^\/zen(?:\/|$)/.test(pathname);
  } catch {
    return false; // not an absolute URL
  }
}
