import * as v from "valibot";
import { expect, test } from "vitest";
import { parse } from "@/domain/core/schema";
import { isStillHeld } from "../../../../tests/support/memory";
import { recordListSchema } from "./record-list";

const schema = recordListSchema(v.object({ id: v.string() }), 10);
const passedList = (...ids: string[]) =>
  parse(
    schema,
    ids.map((id) => ({ id })),
  );

test("a list that has grown keeps its records, and lets go of the list before", async () => {
  let list = passedList("a", "b");
  const [before, last] = [new WeakRef(list), list[1]];
  list = parse(schema, [...list, { id: "c" }]);
  expect(await isStillHeld(before)).toBe(false);
  expect(list[1]).toBe(last);
});

test("two edits of one list, each at another end, both keep the records between", () => {
  const list = passedList("a", "b", "c");
  expect(parse(schema, list.with(2, { id: "z" }))[1]).toBe(list[1]);
  expect(parse(schema, list.with(0, { id: "y" }))[1]).toBe(list[1]);
});
