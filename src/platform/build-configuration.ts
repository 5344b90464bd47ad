/*
 * Reads the app's configuration from what Expo built in. Values under `extra` have no reliable
 * type, so each is checked, and a missing or mistyped one becomes an empty string or false.
 */
import Constants from "expo-constants";
import type { AppConfiguration } from "@/platform/platform";

/** What `app.json` and `app.config.js` say, as it was built into the app. */
export function buildConfiguration(): AppConfiguration {
  const built = Constants.expoConfig;
  const service = built?.extra?.publicModelService;
  const token = built?.extra?.publicDataToken;
  return {
    version: built?.version ?? "",
    publicModelService: {
      baseUrl: typeof service?.baseUrl === "string" ? service.baseUrl : "",
      configured: service?.configured === true,
    },
    publicDataToken: typeof token === "string" ? token : "",
    startupDiagnostics: built?.extra?.startupDiagnostics === true,
  };
}
