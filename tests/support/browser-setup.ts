import type { TestProject } from "vitest/node";
import { buildSite } from "../../preview/build";
import { startPreviewHost } from "../../preview/host";
import { serveSources } from "./sources";

declare module "vitest" {
  interface ProvidedContext {
    /** Where a page finds the app. */
    app: string;
    /** Where a page finds the source tree. */
    sources: string;
  }
}

/** What all browser tests share is built and started once. */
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
