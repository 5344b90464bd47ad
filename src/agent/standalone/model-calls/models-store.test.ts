import { expect, test } from "vitest";
import { InMemoryModelsStore } from "./models-store";

test("no caller shares an object with the store, and an aborted call changes nothing", async () => {
  const store = new InMemoryModelsStore<string[]>();
  const written = ["a"];
  await store.write("key", written);
  written.push("b");
  (await store.read("key"))?.push("c");

  const stop = new AbortController();
  stop.abort();
  await expect(store.delete("key", { signal: stop.signal })).rejects.toThrow();
  expect(await store.read("key")).toEqual(["a"]);

  await store.delete("key");
  expect(await store.read("key")).toBeUndefined();
});
