import { Type } from "typebox";
import { expect, test } from "vitest";
import { validateToolCall } from "@/agent/standalone/model-calls/validate-tool-call";
import { validateToolArguments } from "./argument-validation";

const parameters = Type.Object({
  count: Type.Integer(),
  title: Type.String(),
  ratio: Type.Optional(Type.Number()),
  flag: Type.Optional(Type.Boolean()),
  tags: Type.Optional(Type.Array(Type.String())),
  beats: Type.Optional(
    Type.Array(Type.Object({ name: Type.String(), order: Type.Optional(Type.Number()) })),
  ),
  scores: Type.Optional(Type.Object({}, { additionalProperties: Type.Number() })),
  note: Type.Optional(Type.String()),
  arc_ids: Type.Optional(Type.Array(Type.String({ pattern: "^arc_" }))),
  arc_id: Type.Optional(Type.Union([Type.String({ pattern: "^arc_" }), Type.Null()])),
  mark: Type.Optional(Type.Object({ label: Type.Optional(Type.String({ minLength: 1 })) })),
  pair: Type.Optional(Type.Tuple([Type.Number(), Type.Boolean()])),
  nullable: Type.Optional(Type.Unsafe({ type: ["number", "null"] })),
  textOrNumber: Type.Optional(Type.Unsafe({ type: ["string", "number"] })),
  numberOrText: Type.Optional(Type.Union([Type.Number(), Type.String()])),
  countOrFlag: Type.Optional(Type.Union([Type.Integer(), Type.Boolean()])),
  both: Type.Optional(Type.Unsafe({ allOf: [{ type: "number" }, { minimum: 1 }] })),
});
const tool = { name: "edit", parameters };
const REQUIRED = { count: 1, title: "雪" };

function validate(given: unknown): unknown {
  return validateToolArguments(tool, { name: "edit", arguments: given });
}

test.each([
  [
    { count: "2.0", ratio: " 0.25 ", flag: "true", title: 12 },
    { count: 2, ratio: 0.25, flag: true, title: "12" },
  ],
  [
    { count: true, ratio: "1e3", flag: 0, tags: [1, true] },
    { count: 1, ratio: 1000, flag: false, tags: ["1", "true"] },
  ],
  [
    { title: null, ratio: null, nullable: null, beats: [{ name: 1, order: null }] },
    { title: "", nullable: null, beats: [{ name: "1" }] },
  ],
  [
    { nullable: "", textOrNumber: true, numberOrText: "5", countOrFlag: "true" },
    { nullable: null, textOrNumber: "true", numberOrText: "5", countOrFlag: true },
  ],
  [
    { tags: '["雨"]', beats: '[{"name":"夜"}]', scores: '{"a":1}', both: "1" },
    { tags: ["雨"], beats: [{ name: "夜" }], scores: { a: 1 }, both: 1 },
  ],
  // A blank that is refused shows that every property was filled in.
  [
    { note: "", beats: [], scores: {} },
    { note: "", beats: [], scores: {} },
  ],
  [{ note: "", ratio: "", beats: [], scores: {} }, {}],
  [{ ratio: 1, mark: { label: "" }, note: "" }, { ratio: 1 }],
  [{ beats: [{ name: "", order: "" }] }, { beats: [{ name: "" }] }],
  // Null would clear the field.
  [{ ratio: 1, arc_id: "" }, { ratio: 1 }],
  [
    { ratio: 1, arc_id: null },
    { ratio: 1, arc_id: null },
  ],
  [
    { nullable: "7", textOrNumber: 7, scores: { a: "1" }, pair: ["1", 1], both: "2" },
    { nullable: 7, textOrNumber: 7, scores: { a: 1 }, pair: [1, true], both: 2 },
  ],
])("%j is repaired to %j", (given, repaired) => {
  expect(validate({ ...REQUIRED, ...given })).toStrictEqual({ ...REQUIRED, ...repaired });
});

test.each([
  [{ count: "5.5" }, "count"],
  [{ ratio: " " }, "ratio"],
  [{ tags: "雨" }, "tags"],
  [{ ratio: "Infinity" }, "ratio"],
  [{ flag: "TRUE" }, "flag"],
  [{ tags: [{}] }, "tags.0"],
  [{ beats: [{}] }, "beats.0.name"],
])("%j is refused at %s", (given, path) => {
  expect(() => validate({ ...REQUIRED, ...given })).toThrow(`\n  - ${path}: `);
});

test("a refusal lists the faults and quotes the arguments as they were sent", () => {
  expect(() => validate({ count: "5", flag: "yes" })).toThrow(
    new Error(`Validation failed for tool "edit":
  - title: must have required properties title
  - flag: must be boolean

Received arguments:
{
  "count": "5",
  "flag": "yes"
}`),
  );
  expect(() => validate("text")).toThrow("\n  - root: ");
  expect(() => validate({ ...REQUIRED, arc_ids: ["入城"] })).toThrow(
    '  - arc_ids.0: must match pattern "^arc_"; copy a whole id from',
  );
  expect(() => validateToolCall([tool], { name: "x", arguments: {} })).toThrow(
    'Tool "x" not found',
  );
});

test("a refusal doesn't send a whole chapter back", () => {
  const chapter = "雨".repeat(6000);
  let refusal = "";
  try {
    validate({ title: chapter });
  } catch (failure) {
    refusal = String(failure);
  }
  expect(refusal).toContain("(6000 characters)");
  expect(refusal.length).toBeLessThan(500);
});

test("the tool gets a copy, and no key of the arguments reaches a prototype", () => {
  const given = JSON.parse('{"count":"5","title":"","extra":{},"__proto__":{"flag":true}}');
  const repaired = validate(given) as Record<string, unknown>;
  expect(given.count).toBe("5");
  expect(repaired.extra).not.toBe(given.extra);
  expect(repaired.flag).toBeUndefined();
});
