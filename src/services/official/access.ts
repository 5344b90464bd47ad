import { publicDataBaseUrl } from "@/domain/official/base-url";
import type { OfficialServiceSettings } from "@/platform/platform";

/** How this build reaches the official service. */
export interface OfficialAccess {
  /** Empty when the build has no usable address, or no token. */
  readonly baseUrl: string;
  /** For the announcements and the free catalog only; the site takes the author's own key. */
  readonly publicDataHeaders: Readonly<Record<string, string>>;
}

export function officialAccess(settings: OfficialServiceSettings): OfficialAccess {
  const { baseUrl, configured } = settings.publicModelService;
  return {
    baseUrl: configured ? publicDataBaseUrl(baseUrl) : "",
    publicDataHeaders: bearer(settings.publicDataToken),
  };
}

export function bearer(token: string): Readonly<Record<string, string>> {
  return { Authorization: `Bearer ${token}` };
}
