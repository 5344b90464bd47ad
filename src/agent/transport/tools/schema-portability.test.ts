import { Type } from "typebox";
import { expect, test } from "vitest";
import { assertProviderToolSchemas } from "./schema-portability";

const portable = {
  name: "read",
  parameters: Type.Object({ id: Type.Union([Type.String(), Type.Null()], { default: "const" }) }),
};

test.each([
  [[], "的参数 Schema 必须是 JSON Schema 对象。"],
  [Type.String(), '的参数 Schema 根节点必须声明 type: "object"。'],
  [{ type: "object", allOf: [], oneOf: [] }, "的参数 Schema 根节点不得使用 oneOf。"],
  [
    Type.Object({ kinds: Type.Array(Type.Union([Type.Literal("a"), Type.Null()])) }),
    "参数 Schema 不得使用 const，请改用字符串 enum。",
  ],
])("the first tool that a provider would refuse is named: %j", (parameters, problem) => {
  const tools = [portable, { name: "edit", parameters }, { name: "last", parameters: null }];
  expect(() => assertProviderToolSchemas(tools)).toThrow(`工具“edit”${problem}`);
});
