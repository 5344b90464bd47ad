import type { TestProject } from "vitest/node";
import { buildSite } from "../../preview/build";
import { serveSources } from "./sources";

declare module "vitest" {
  interface ProvidedContext {
    /** The folder of the built app. */
    site: string;
    /** Where a page finds the source tree. */
    sources: string;
  }
}

/** What all browser tests share is built and started once. */
export default async function setUp(project: TestProject): Promise<() => Promise<void>> {
  project.provide("site", await buildSite());
  const sources = await serveSources();
  project.provide("sources", sources.address);
  return sources.close;
}
