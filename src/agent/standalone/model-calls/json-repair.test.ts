import { expect, test } from "vitest";
import { parseStreamingJson } from "./json-repair";

test.each<[string, unknown]>([
  ['{\n"a": "一\n\u0001\\"二\\u4e09"}', { a: '一\n\u0001"二三' }],
  ['{"a": "C:\\x\\\\", "b": "\\\n"}', { a: "C:\\x\\", b: "\\\n" }],
  ['{"a": [1, 2], "b": "未', { a: [1, 2], b: "未" }],
  ["   ", {}],
  ["nonsense", {}],
])("%j is read as far as it goes", (text, value) => {
  expect(parseStreamingJson(text)).toEqual(value);
});
