import { expect, test } from "vitest";
import { modelRequestTimeout } from "./request-timeout";

test.each([
  ["Model first-content timeout (300000 ms)", { phase: "first-content", window: "5 分钟" }],
  ["Model idle timeout (90000 ms)", { phase: "idle", window: "2 分钟" }],
  ["Model idle timeout (59999 ms)", { phase: "idle", window: "60 秒" }],
  ["Model idle timeout (400 ms)", { phase: "idle", window: "1 秒" }],
  ["Error: Model idle timeout (400 ms)", undefined],
  ["Model idle timeout (400 ms).", undefined],
  [undefined, undefined],
])("%s reads as %j", (errorMessage, timeout) => {
  expect(modelRequestTimeout({ errorMessage })).toEqual(timeout);
});
