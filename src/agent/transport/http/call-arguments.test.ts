import { expect, test } from "vitest";
import { readCallArguments } from "./call-arguments";

test.each([
  ["a raw line break and tab", '{"a":"一\n\t二"}', { a: "一\n\t二" }],
  [
    "quotes in the text",
    '{"a":"他说："走吧"，走了。", "b":"x"}',
    { a: '他说："走吧"，走了。', b: "x" },
  ],
  ["a quote at its end", '{"a":"他喊"停"","b":[1]}', { a: '他喊"停"', b: [1] }],
  ["a quote before a comma", '{"a":"先喊"停", 再走"}', { a: '先喊"停", 再走' }],
  ["a quote before a bracket", '{"a":"写"}", "b":"二"}', { a: '写"}', b: "二" }],
  ["right and wrong escapes", '{"a":"\\"甲\\"\\n\\乙\\u96e8。"}', { a: '"甲"\n\\乙雨。' }],
  ["commas after the last entries", '{"a":["x,]",],}', { a: ["x,]"] }],
  ["a code fence", '```json\n{"a":"`"}\n```', { a: "`" }],
  ["a wide code fence", ' ``` \n\n{"a":1}\n\n```\n', { a: 1 }],
  ["JSON within JSON", JSON.stringify('{"a":1}'), { a: 1 }],
])("%s is read as it was meant", (_, text, value) => {
  expect(readCallArguments(text)).toEqual({ value });
});

test.each(['{"a":"他说"走', '{"a":"一","b"', "{'a':1}", '{"a":1}{"b":2}', "[1]", "null", ""])(
  "%s is left to the model",
  (text) => {
    expect(readCallArguments(text)).toEqual({ problem: expect.stringMatching(/./) });
  },
);
