import type { TestProject } from "vitest/node";
import { buildSite } from "../../../preview/build";
import { startPreviewHost } from "../../../preview/host";
import { serveSources } from "./sources";

declare module "vitest" {
  interface ProvidedContext {
    /** The URL of the built app. */
    app: string;
    /** The URL at which the source tree is served. */
    sources: string;
  }
}

/** Builds the app and starts the servers, once for all browser tests. */
export default async function setUp(project: TestProject): Promise<() => Promise<void>> {
  const host = await startPreviewHost(await buildSite(), 0);
  project.provide("app", host.address);
  const sources = await serveSources();
  project.provide("sources", sources.address);
  return async () => {
    await host.close();
    await sources.close();
  };
}
