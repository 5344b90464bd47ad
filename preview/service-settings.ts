import type { OfficialServiceSettings } from "@/platform/platform";

export function serviceSettings(baseUrl = "", publicDataToken = ""): OfficialServiceSettings {
  const configured = baseUrl !== "" && publicDataToken !== "";
  return { publicModelService: { baseUrl, configured }, publicDataToken };
}

/** The variables that `app.config.js` reads for a phone. */
export function serviceSettingsFromEnvironment(): OfficialServiceSettings {
  const { QUILLMERE_SERVICE_URL, QUILLMERE_PUBLIC_DATA_TOKEN } = process.env;
  return serviceSettings(QUILLMERE_SERVICE_URL?.trim(), QUILLMERE_PUBLIC_DATA_TOKEN?.trim());
}
