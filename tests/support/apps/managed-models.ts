import { onTestFinished } from "vitest";
import type { Platform } from "@/platform/platform";
import { startOfficialService } from "../../../preview/official-service/server";
import { startCommunityApp } from "./community";

/** The stand-in of the official service, and a whole app that is configured for it. */
export async function startManagedApp(device?: (platform: Platform) => Platform) {
  const service = await startOfficialService();
  onTestFinished(service.close);
  return { service, app: await startCommunityApp(service, undefined, device) };
}
