import { expect, test } from "vitest";
import { QuillmereError } from "@/domain/core/app-error";
import { SchemaValidationError } from "@/domain/core/schema";
import { safeWritingAgentToolError } from "./tool-errors";

const issue = { code: "type", path: ["questions", 0, "id"], message: "too long" };

test.each([
  [new QuillmereError("storage", "长".repeat(900)), "长".repeat(900)],
  [new SchemaValidationError([issue]), "工具参数无效：questions.0.id too long"],
  [new SchemaValidationError([]), "工具参数无效：参数 不符合约定"],
  [new Error("API key and a/b"), "API key and a/b"],
  [new Error("x".repeat(800)), "x".repeat(800)],
])("the model is told a harmless failure (%#)", (failure, told) => {
  expect(safeWritingAgentToolError(failure)).toBe(told);
});

test.each([
  new Error("bad api_key"),
  new Error("Bearer sk-1"),
  new Error("see HTTPS://example.com"),
  new Error("books/a/draft.md is missing"),
  new Error("x".repeat(801)),
  new Error(" "),
  new SchemaValidationError([{ ...issue, message: 'received "http://a"' }]),
  "a bare text",
])("any other becomes the general hint (%#)", (failure) => {
  expect(safeWritingAgentToolError(failure)).toMatch(/^工具执行失败；/);
});
