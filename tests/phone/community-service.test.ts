import { expect, jest, test } from "@jest/globals";
import type { AppStore } from "@/application/store";
import { PASSWORD, publishedLibrary } from "../support/servers/publications";
import { officialServiceForEachTest } from "./support/official-service";
import { emptyStorageForEachTest, storedTexts } from "./support/phone";

jest.mock("expo/fetch", () => require("./support/native-fetch"));

emptyStorageForEachTest();
const officialService = officialServiceForEachTest();

async function startStore() {
  jest.resetModules();
  const platform = require("@/platform/phone/platform").phonePlatform();
  const store: AppStore = require("@/application/compose").composeApp(platform);
  await store.getState().initialize();
  return store;
}

test("with the build's settings, the phone signs in, searches and installs a hostile title", async () => {
  const service = officialService();
  const ann = service.accounts.add("ann", PASSWORD);
  const title = `%2e%2e/雨 夜#?${"😀".repeat(100)}`;
  const { id } = service.skills.seed(ann, publishedLibrary(title));
  const store = await startStore();
  const nativeFetch: typeof import("./support/native-fetch") = require("expo/fetch");
  const fetched = jest.spyOn(nativeFetch, "fetch");
  const market = store.getState().marketplaceActions;

  expect(await market.login({ username: "ann", password: PASSWORD })).toBe(true);
  await market.list({ query: "雨 夜#?" });
  expect(store.getState().marketplacePage?.items).toMatchObject([{ id }]);
  const ref = { contentType: "library", id } as const;
  await market.install({ ref, fingerprint: (await market.preview(ref))?.fingerprint ?? "" });
  expect(store.getState().marketplaceError).toBeNull();
  // A sign-in and a download count must not be repeated by the native client; reads may be.
  const sentOnce = fetched.mock.calls.filter(([, init]) => "X-Quillmere-Send-Once" in init.headers);
  expect(sentOnce.map(([url]) => url.split("/").at(-1))).toEqual(["login", "download"]);

  expect((await startStore()).getState().catalogLibraries?.skills).toMatchObject([{ title }]);
  expect(storedTexts().join()).not.toContain("qmtoken_");
});
