import { expect, test } from "vitest";
import { createMobileAuthContext, envApiKeyAuth, lazyOAuth } from "./auth";

test("a stored key comes first, then the first variable that has a value", async () => {
  const variables: Record<string, string> = { A: "", B: "b", C: "c" };
  const ctx = { ...createMobileAuthContext(), env: async (name: string) => variables[name] };
  const resolve = (key: string) =>
    envApiKeyAuth("Key", ["A", "B", "C"]).resolve({ ctx, credential: { type: "api_key", key } });
  expect(await resolve("own")).toEqual({ auth: { apiKey: "own" }, source: "stored credential" });
  expect(await resolve("")).toEqual({ auth: { apiKey: "b" }, source: "B" });
});

test("an OAuth method that failed to load is not loaded again", async () => {
  let loads = 0;
  const method = lazyOAuth({ name: "x", load: () => Promise.reject(new Error(`load ${++loads}`)) });
  await expect(method.toAuth({ type: "oauth" })).rejects.toThrow("load 1");
  await expect(method.refresh({ type: "oauth" })).rejects.toThrow("load 1");
});
