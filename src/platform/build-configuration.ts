import Constants from "expo-constants";
import type { AppConfiguration } from "@/platform/platform";

/** What `app.json` says, as it was built into the app. */
export function buildConfiguration(): AppConfiguration {
  const built = Constants.expoConfig;
  const service = built?.extra?.publicModelService;
  return {
    version: built?.version ?? "",
    publicModelService: {
      baseUrl: typeof service?.baseUrl === "string" ? service.baseUrl : "",
      configured: service?.configured === true,
    },
    startupDiagnostics: built?.extra?.startupDiagnostics === true,
  };
}
