import * as v from "valibot";
import { expect, test } from "vitest";
import { parse, safeParse } from "@/domain/core/schema";
import { atOnce } from "@/domain/core/steps";
import { isStillHeld } from "../../../../tests/support/memory";
import { checkedRecordSteps, recordListSchema } from "./record-list";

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

test("records checked in steps are accepted by identity, and invalid ones reported as ever", () => {
  const whole = v.strictObject({ name: v.string(), plot: v.strictObject({ arcs: schema }) });
  const sound = { name: "a", plot: { arcs: [{ id: "a" }, { id: "b" }] } };
  const checked = atOnce(checkedRecordSteps(whole, sound)) as typeof sound;
  expect(parse(whole, checked)).toEqual(sound);
  expect(parse(whole, checked).plot.arcs[1]).toBe(checked.plot.arcs[1]);

  const unsound = { name: 1, plot: { arcs: [{ id: "a" }, { id: 2 }, null] }, more: [] };
  const outcome = safeParse(whole, unsound);
  expect(outcome.success).toBe(false);
  expect(safeParse(whole, atOnce(checkedRecordSteps(whole, unsound)))).toEqual(outcome);
});
