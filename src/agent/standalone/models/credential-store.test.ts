import { expect, test } from "vitest";
import { InMemoryCredentialStore } from "./credential-store";

const credential = (key: string) => ({ type: "api_key", key });

test("writes of one provider run in order, also after a failed one", async () => {
  const store = new InMemoryCredentialStore();
  const outcomes = await Promise.allSettled([
    store.modify("a", async () => credential("1")),
    store.modify("b", () => credential("b")),
    store.modify("a", () => Promise.reject(new Error("refused"))),
    store.modify("a", (stored) => credential(`${stored?.key}2`)),
    store.modify("a", () => undefined),
  ]);
  expect(outcomes.slice(2)).toMatchObject([
    { reason: new Error("refused") },
    { value: credential("12") },
    { value: credential("12") },
  ]);
  await store.delete("a");
  expect(await store.list()).toEqual([{ providerId: "b", type: "api_key" }]);
});

test("an abort releases the caller at once, and the late result is not stored", async () => {
  const store = new InMemoryCredentialStore();
  const controller = new AbortController();
  let finish = () => {};
  const update = async () => {
    controller.abort();
    await new Promise<void>((resolve) => {
      finish = resolve;
    });
    return credential("late");
  };
  await expect(store.modify("a", update, controller)).rejects.toThrow("aborted");
  expect(await store.modify("b", () => credential("b"))).toEqual(credential("b"));
  finish();
  expect(await store.modify("a", () => undefined)).toBeUndefined();
  await expect(store.read("b", controller)).rejects.toThrow("aborted");
});
