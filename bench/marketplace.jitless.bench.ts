import { composeCommunity } from "@/application/compose-community";
import { memoryPlatform } from "@/platform/memory/platform";
import type { HttpFetch } from "@/platform/platform";
import { serviceSettings } from "../preview/service-settings";
import { appStorageOn } from "../tests/support/storage/workspace";
import type { Bench } from "./run";

const SKILLS = 4096;
const TIME = "2026-01-01T00:00:00Z";
// Node's own `Headers` loads WebAssembly, which is off without the JIT.
const NO_HEADERS = new Map() as unknown as Headers;
const REF = { contentType: "library", id: "library" } as const;

/** Installing the fullest library there can be, when all its titles are the same. */
const marketplace: Bench = async (compare) => {
  const equal = answerOf(() => "同");
  const distinct = answerOf((at) => `第${at}`);
  await compare({
    what: "preview and install",
    ours: ["4,096 equal titles", () => install(equal)],
    beside: ["4,096 distinct titles", () => install(distinct)],
  });
  await compare({
    what: "… its longest block of the screen",
    ours: ["4,096 equal titles", () => longestBlock(() => install(equal))],
    beside: ["JSON.parse of the answer", () => JSON.parse(equal)],
  });
};
export default marketplace;

async function install(answer: string): Promise<void> {
  const fetch: HttpFetch = async () => ({
    status: 200,
    statusText: "",
    headers: NO_HEADERS,
    body: new Blob([answer]).stream(),
  });
  const device = memoryPlatform({ fetch, configuration: serviceSettings("https://service.test") });
  await device.claimWorkspace();
  const service = composeCommunity(device, appStorageOn(device)).marketplace;
  await service.install({ ref: REF, fingerprint: (await service.preview(REF)).fingerprint });
}

async function longestBlock(task: () => Promise<void>): Promise<number> {
  let longest = 0;
  let last = performance.now();
  const tick = () => {
    longest = Math.max(longest, performance.now() - last);
    last = performance.now();
  };
  const timer = setInterval(tick, 1);
  await task().finally(() => clearInterval(timer));
  tick();
  return longest;
}

function answerOf(titleOf: (at: number) => string): string {
  const state = { version: 1, visibility: "public", status: "published", download_count: 0 };
  const shared = {
    ...state,
    kind: "plot",
    library_type: "long",
    created_at: TIME,
    updated_at: TIME,
  };
  const skills = Array.from({ length: SKILLS }, (_, at) => ({
    ...shared,
    id: `skill-${at}`,
    title: titleOf(at),
    stage_id: "draft",
    content: "雨落在屋檐上。".repeat(10),
  }));
  return JSON.stringify({ data: { ...shared, id: REF.id, title: "库", skills } });
}
