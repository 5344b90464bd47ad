import { onTestFinished } from "vitest";
import { buildSite } from "../../../preview/build";
import { startPreviewHost } from "../../../preview/host";
import {
  type OfficialServiceOptions,
  startOfficialService,
} from "../../../preview/official-service/server";
import type { Reroute } from "../../../preview/relay";

/** For a browser test: the address of the built app, configured for a new stand-in of the service. */
export async function startOfficialHost(options?: OfficialServiceOptions, reroute?: Reroute) {
  const service = await startOfficialService(options);
  const host = await startPreviewHost(await buildSite(), 0, reroute, service.settings);
  onTestFinished(async () => void (await Promise.all([service.close(), host.close()])));
  return { service, app: host.address };
}
