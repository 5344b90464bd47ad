/*
 * Runs the same session tests against a repo on file and one in memory, then checks the JSON
 * payload rules on their own. Each start function returns a session, a way to fork it and a way to
 * reopen it, so that results can be read back through a second session object. The query and fork
 * tests share one small tree, and their expected strings list entry ids in result order.
 */
import { describe, expect, test } from "vitest";
import { zeroUsage } from "@/agent/transport/messages/model";
import { webRandom } from "@/platform/web-random";
import { sessionOnFile, userMessage } from "../../../../tests/support/agent/standalone";
import { assertJsonSerializable } from "./durable-payload";
import { InMemorySessionRepo } from "./memory-repo";
import type { BranchQuery } from "./queries";
import type { Session } from "./session";
import type { ForkSelection } from "./state";

async function onFile() {
  const { repo, session, ref, restart } = await sessionOnFile();
  const fork = (selection: ForkSelection) => repo.fork(ref, { cwd: "/", ...selection });
  return { session, fork, reopen: () => restart().open(ref) };
}

/**
 * Reopening here wraps the same storage in another `Session`. The fork test expects the id "one"
 * as parent.
 */
async function inMemory() {
  const repo = new InMemorySessionRepo(webRandom);
  const ref = { id: "one" };
  const fork = (selection: ForkSelection) => repo.fork(ref, selection);
  return { session: await repo.create(ref), fork, reopen: () => repo.open(ref) };
}

const idsOf = (items: readonly { readonly id: string }[]) => items.map(({ id }) => id).join(" ");

/** "main" is a A b B c, where capitals are compactions; "side" is a x. */
async function growTree(session: Session) {
  const message = (id: string) => ({ type: "message", id, message: userMessage(id) }) as const;
  // Sequence numbers follow the calls: the five entries take 1 to 5, the lane 6, x 7, the name 8
  // and the labels 9 and 10. The cursors in the query test count on this.
  for (const id of "aAbBc") {
    const compaction = {
      type: "compaction",
      id,
      summary: "",
      tokensBefore: 0,
      retainedTail: [],
    } as const;
    // Capitals sort before "a", which makes A and B the compactions.
    await session.appendEntry(id < "a" ? compaction : message(id), "main");
  }
  await session.createLane("side", "a");
  await session.appendEntry(message("x"), "side");
  await session.setName("名");
  await session.setLabel("a", "首");
  await session.setLabel("x", "旁");
}

describe.each([onFile, inMemory])("%o", (start) => {
  test("queries page and stop in the order of their walk", async () => {
    const { session, reopen } = await start();
    await growTree(session);
    const reopened = await reopen();
    // After 4, newest first leaves b, A and a, of which the limit keeps two. After 2, oldest first
    // leaves b, B and c, and the type drops B.
    const cases: [BranchQuery, string][] = [
      [{}, "c B b A a"],
      [{ stopAtType: "compaction" }, "c B"],
      [{ stopAtType: "compaction", order: "oldestFirst" }, "a A"],
      [{ cursor: { afterSeq: 4 }, limit: 2 }, "b A"],
      [{ cursor: { afterSeq: 2 }, order: "oldestFirst", type: "message" }, "b c"],
      [{ start: "b", stopAtId: "A" }, "b A"],
    ];
    for (const [query, ids] of cases)
      expect(idsOf(await reopened.findEntriesOnBranch(query))).toBe(ids);
    expect(idsOf(await reopened.view("side").findEntriesOnBranch())).toBe("x a");
    expect(idsOf(await reopened.findEntries({ type: "message" }))).toBe("x c b a");
    // Items 6 to 8: the lane "side", entry x and the name.
    expect((await reopened.getLog({ afterSeq: 5, limit: 3 })).map(({ kind }) => kind)).toEqual([
      "lane",
      "entry",
      "fact",
    ]);
  });

  test("a fork copies a branch or the tree, with the name and the labels", async () => {
    const { session, fork } = await start();
    await growTree(session);
    // A given entry is left out unless the position is "at": b ends the copy at its parent A, and
    // a, which has no parent, gives an empty one. With no selection the copy includes the leaf c.
    const cases: [ForkSelection, string, string | null][] = [
      [{}, "c B b A a", "c"],
      [{ entryId: "b" }, "A a", "A"],
      [{ entryId: "a" }, "", null],
      [{ entryId: "x", position: "at" }, "x a", "x"],
      [{ scope: "tree" }, "x c B b A a", "c"],
    ];
    for (const [selection, ids, leaf] of cases) {
      const copy = await fork(selection);
      expect(idsOf(await copy.findEntries())).toBe(ids);
      expect([await copy.getLeafId(), await copy.getName()]).toEqual([leaf, "名"]);
      expect(await copy.getLabel("x")).toBe(ids.includes("x") ? "旁" : undefined);
      expect(await copy.getLanes()).toHaveLength(selection.scope ? 2 : 1);
      expect(await copy.getMetadata()).toMatchObject({ parentSessionId: "one" });
    }
    // A is a compaction, and only messages can be fork points.
    await expect(fork({ entryId: "A" })).rejects.toMatchObject({ code: "invalid_fork_target" });
  });

  test("a lane has one open operation at most, and usage adds up", async () => {
    const { session, reopen } = await start();
    const lane = "main";
    const begin = (id: string) =>
      session.appendRecord({ type: "operation_started", id, lane, intent: { kind: "run" } });
    await begin("r1");
    // The refused start must use up no sequence number: r1, u, f and r2 take 1 to 4, so reading
    // after 2 gives r2 and f.
    await expect(begin("r2")).rejects.toThrow("Lane main already has an open operation r1");
    // Cached tokens are the 10 read, uncached ones 5 + 2 = 7. The total is the reported 20, not
    // their sum of 17.
    const usage = { ...zeroUsage(), cacheRead: 10, input: 5, cacheWrite: 2, totalTokens: 20 };
    await session.appendRecord({ type: "usage", id: "u", lane, runId: "r1", usage });
    await session.appendRecord({ type: "operation_finished", id: "f", lane, runId: "r1" });
    await begin("r2");
    const reopened = await reopen();
    expect(idsOf(await reopened.findOpenOperations(lane))).toBe("r2");
    expect(idsOf(await reopened.findRecords({ runId: "r1" }))).toBe("f u r1");
    expect(idsOf(await reopened.findRecords({ afterSeq: 2 }))).toBe("r2 f");
    expect(await reopened.getStats()).toMatchObject({
      cachedTokens: 10,
      uncachedTokens: 7,
      totalTokens: 20,
    });
  });

  test("what is refused leaves no trace, and no caller can reach the stored objects", async () => {
    const { session, reopen } = await start();
    const data = { n: 1 };
    const entry = { type: "custom", id: "a", customType: "note", data } as const;
    const appended = session.appendEntry(entry, "main");
    // Changed before the append is awaited: by now the stored value must be detached from the
    // caller's object.
    data.n = 2;
    // The returned entry must be a copy too, or this write would reach the log.
    Object.assign(await appended, { data: 3 });
    const refused: [Promise<unknown>, string][] = [
      [session.appendEntry(entry, "main"), "already_exists"],
      [session.createLane("main", null), "already_exists"],
      [session.moveLane("main", "gone"), "not_found"],
      [session.setLabel("gone", ""), "not_found"],
      [session.view("gone").appendCustomEntry("note"), "invalid_lane"],
      [session.appendCustomEntry("note", Number.NaN), "invalid_payload"],
      [
        session.appendRecord({ type: "tool_started", id: "t", lane: "main", kind: "x" }),
        "invalid_payload",
      ],
      [
        session.appendRecord(JSON.parse('{"type":"usage","id":"u","lane":"main"}')),
        "invalid_payload",
      ],
      [session.findEntry({ limit: 0 }), "invalid_query"],
      [session.getLog({ afterSeq: -1 }), "invalid_query"],
      [session.findRecords({ operationKind: "run" }), "invalid_query"],
    ];
    await Promise.all(refused.map(([call, code]) => expect(call).rejects.toMatchObject({ code })));
    // A single item with n still 1 shows that neither the two writes nor the refused calls left
    // anything behind.
    expect(await (await reopen()).getLog()).toMatchObject([{ entry: { data: { n: 1 } } }]);
  });
});

test("only values that JSON keeps as they are count as durable", () => {
  const cyclic: unknown[] = [];
  // The array holds an object that holds the array, so the cycle shows only below the first level.
  cyclic.push({ cyclic });
  const cases: [unknown, string][] = [
    [{ a: undefined }, "undefined"],
    [cyclic, "a cycle"],
    [new Array(2), "a sparse array"],
    [Object.assign([1], { a: 1 }), "an array with unsupported properties"],
    [[new Date()], "a non-plain object"],
    [{ [Symbol()]: 1 }, "a symbol-keyed property"],
    [Object.defineProperty({}, "a", { value: 1 }), "a non-enumerable property"],
    [Object.defineProperty({}, "a", { get: () => 1, enumerable: true }), "an accessor"],
  ];
  for (const [value, what] of cases) {
    expect(() => assertJsonSerializable(value)).toThrow(`Durable payload contains ${what}`);
  }
  // The same object twice side by side is no cycle and must be told apart from one nested in
  // itself.
  const shared = { a: [null] };
  expect(() => assertJsonSerializable([shared, shared])).not.toThrow();
});
