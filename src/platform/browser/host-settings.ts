import type { OfficialServiceSettings } from "@/platform/platform";

/** The name of a `<meta>` element with percent-encoded JSON. */
export const SERVICE_SETTINGS_META = "official-service";

/** The host puts them into the page from its environment, so one build serves any address. */
export function hostServiceSettings(): OfficialServiceSettings | undefined {
  const meta = document.querySelector<HTMLMetaElement>(`meta[name="${SERVICE_SETTINGS_META}"]`);
  return meta ? JSON.parse(decodeURIComponent(meta.content)) : undefined;
}
