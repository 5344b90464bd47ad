/*
 * Runs one fixed scenario of session work against a memory disk that fails at a chosen operation.
 * Each test repeats the scenario with the failure one operation later, until a run meets no
 * failure, so the number of operations need not be known. The files live in a store map that
 * outlasts the file systems laid over it. That lets afterRestart open what is left through a fresh
 * repo and compare it with what was reported as stored.
 */
import { expect, test } from "vitest";
import type { FileSystem } from "@/agent/standalone/environment/file-system";
import {
  MemoryFileSystem,
  type MemoryStore,
} from "@/agent/standalone/environment/memory-file-system";
import { FileError } from "@/agent/standalone/results/errors";
import { err } from "@/agent/standalone/results/result";
import { webRandom } from "@/platform/web-random";
import { SessionError } from "./errors";
import { createMobileJsonlSessionRepo } from "./jsonl-repo";
import type { Session } from "./session";

const cwd = "/novel";
const repoOn = (fs: FileSystem) => createMobileJsonlSessionRepo(fs, "/sessions", webRandom);
/**
 * Open files are remembered per file system object, so a new one over the same store sees the
 * files but none of the sessions, as after a restart.
 */
const soundDisk = (store: MemoryStore) => new MemoryFileSystem({ cwd: "/", store });

/** A write that fails has written the first half of its text. */
function faultyDisk(store: MemoryStore, fails: () => boolean): FileSystem {
  const fs = soundDisk(store);
  const failure = () => err(new FileError("not_supported", "disk failed", ""));
  return new Proxy(fs, {
    get: (_, name: Exclude<keyof FileSystem, "cwd">) => async (path: string, text: string) => {
      // The path functions are tested first, so they don't call fails() and don't use up a count.
      if (name === "absolutePath" || name === "joinPath" || !fails()) {
        return Reflect.apply(fs[name], fs, [path, text]);
      }
      if (name === "writeFile" || name === "appendFile") {
        // Failed writes leave half their text behind; other failed operations, such as a rename,
        // change nothing.
        await fs[name](path, text.slice(0, text.length / 2));
      }
      return failure();
    },
  });
}

const append = (session: Session, id: string) =>
  session.appendEntry({ type: "custom", id, customType: "note" }, "main");

/** Creates, appends, repairs and forks. `attempt` runs each step that touches the disk. */
async function work(
  store: MemoryStore,
  fs: FileSystem,
  attempt: <Value>(step: () => Promise<Value>) => Promise<Value>,
  stored: string[] = [],
) {
  const repo = repoOn(fs);
  const add = async (session: Session, id: string) => {
    // The id is noted only after the append has succeeded, so `stored` lists exactly the entries
    // whose loss would be an error.
    await attempt(() => append(session, id));
    stored.push(id);
  };
  const first = await attempt(() => repo.create({ id: "one", cwd }));
  const ref = await first.getMetadata();
  await add(first, "a");
  await add(first, "b");
  // Plants a torn line past the faulty disk, so this step isn't counted and can't fail. The next
  // open has to repair it.
  await soundDisk(store).appendFile(ref.path, '{"kind":"ent');
  await add(await attempt(() => repo.open(ref)), "c");
  await attempt(() => repo.fork(ref, { id: "two", cwd, scope: "tree" }));
}

/** The entries of every session, as a new process finds them. */
async function afterRestart(store: MemoryStore) {
  const repo = repoOn(soundDisk(store));
  const found: Record<string, string> = {};
  for (const ref of await repo.list()) {
    const entries = await (await repo.open(ref)).findEntries({ order: "oldestFirst" });
    found[ref.id] = entries.map(({ id }) => id).join("");
  }
  return found;
}

test("whichever disk operation fails, the step can be repeated and nothing is lost", async () => {
  let hasFailed = true;
  for (let failing = 1; hasFailed; failing += 1) {
    const store: MemoryStore = new Map();
    let count = 0;
    hasFailed = false;
    // The comparison holds for one call in a run, so the repeated step finds a working disk.
    const fs = faultyDisk(store, () => ++count === failing);
    await work(store, fs, (step) =>
      step().catch((failure) => {
        expect(failure).toMatchObject({ name: "SessionError", code: "storage" });
        hasFailed = true;
        return step();
      }),
    );
    expect(await afterRestart(store), `operation ${failing}`).toEqual({ one: "abc", two: "abc" });
  }
});

test("a kill at any disk operation keeps what was stored, and leaves no partial session", async () => {
  let wasKilled = true;
  for (let last = 1; wasKilled; last += 1) {
    const store: MemoryStore = new Map();
    let remains: MemoryStore | undefined;
    let count = 0;
    const fs = faultyDisk(store, () => {
      // Call number `last` is the first to fail, and the copy is made as the next call begins.
      // With last = 3, calls 1 and 2 succeed, 3 leaves its half-written text, and the copy is
      // taken at the start of 4.
      if (count === last) remains ??= new Map(store); // before any clean-up
      // From call `last` on everything counted fails, as a dead process does no more work.
      return ++count >= last;
    });
    const stored: string[] = [];
    wasKilled = await work(store, fs, (step) => step(), stored).then(
      () => false,
      (failure) => failure instanceof SessionError || Promise.reject(failure),
    );
    // No call followed the failed one, or none failed, so the store itself is what was left.
    remains ??= store;
    const { one, two } = await afterRestart(remains);
    // If the kill came before the first session was published, there is no "one" and nothing may
    // have been stored.
    expect(one ?? "", `operation ${last}`).toBe(stored.join(""));
    expect([undefined, "abc"]).toContain(two);
    // An id that no listing shows is free.
    if (one === undefined) await repoOn(soundDisk(remains)).create({ id: "one", cwd });
  }
});
