import { expect, test } from "vitest";
import { extractDiagnosticError } from "./message-diagnostics";

const stack = expect.any(String);

test.each([
  ["text", { name: "ThrownValue", message: "text" }],
  [Object.assign(new Error("a"), { name: "", code: 7 }), { message: "a", stack, code: 7 }],
  [
    Object.assign(new TypeError(), { code: {} }),
    { name: "TypeError", message: "TypeError", stack },
  ],
])("%s becomes plain data", (thrown, error) => {
  expect(extractDiagnosticError(thrown)).toStrictEqual(error);
});
