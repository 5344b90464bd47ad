/*
 * Damages chosen files of a workspace one at a time, once for each kind of damage, and expects no
 * costs from any of them. The tests share one table, started before them and closed after them.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { startDamageTable, TABLE_DAMAGES } from "../../tests/support/disk/damage-table";

// QUILLMERE_DAMAGES=all damages every file of the workspace; a part of a path, those that it matches.
const WANTED = process.env.QUILLMERE_DAMAGES;
const SAMPLE = /books\/book_\w+\/(quillmere|conversation)\.json$|materials\/.*quillmere\.json$/;

let table: Awaited<ReturnType<typeof startDamageTable>>;
beforeAll(async () => {
  table = await startDamageTable();
}, 60_000);
afterAll(() => table.close());

test.each(TABLE_DAMAGES)(
  "a file that is %s costs only itself",
  async (damage) => {
    const matches = WANTED === undefined ? SAMPLE : new RegExp(WANTED === "all" ? "" : WANTED);
    const costs: Record<string, readonly string[]> = {};
    for (const path of table.paths.filter((path) => matches.test(path))) {
      const found = await table.costs(path, damage);
      // Costs are gathered by path, so one failure names each file that cost something.
      if (found.length > 0) costs[path] = found;
    }
    expect(costs).toEqual({});
  },
  1_800_000,
);
