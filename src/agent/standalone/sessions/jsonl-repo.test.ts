/*
 * Exercises the repo on session files that are damaged, half written or shared. The tests alter
 * the file text directly or replace a single file operation with a spy, then check both the error
 * and the text left in the file. Reopening through `restart` shows what was really stored, apart
 * from the state held by the open session. The last tests cover ids, listing and deletion.
 */
import { expect, test, vi } from "vitest";
import { FileError } from "@/agent/standalone/results/errors";
import { err, getOrThrow } from "@/agent/standalone/results/result";
import { webRandom } from "@/platform/web-random";
import { sessionOnFile, userMessage } from "../../../../tests/support/agent/standalone";
import { createMobileJsonlSessionRepo } from "./jsonl-repo";
import type { Session } from "./session";

/**
 * Failures are returned as result values, as the file system's callers expect; nothing is thrown
 * here.
 */
const diskFull = () => err(new FileError("not_supported", "disk full", ""));

async function textsOf(session: Session) {
  const entries = await session.findEntriesOnBranch({ order: "oldestFirst" });
  // An entry that isn't a user message shows up as "false" in the joined text, so an unexpected
  // one makes the comparison fail.
  return entries
    .map(
      (entry) => entry.type === "message" && entry.message.role === "user" && entry.message.content,
    )
    .join(" ");
}

async function sessionWith(...texts: string[]) {
  const stored = await sessionOnFile();
  // The appends are started together. The order of the texts depends on the storage queueing them
  // in the order of the calls.
  await Promise.all(texts.map((text) => stored.session.appendMessage(userMessage(text))));
  return stored;
}

test("a file cut at any byte of its last line is repaired, and takes new entries", async () => {
  const { fs, ref, restart, fileText } = await sessionWith("一", "二𠮷\n三");
  const whole = await fileText();
  // Cuts are made by byte, so some fall inside a character: 𠮷 takes four bytes in UTF-8.
  const bytes = new TextEncoder().encode(whole);
  // Byte 10 is the line feed, and -2 starts the search before the final one. For "a\nb\n" the
  // search starts at index 2, finds index 1, and the last line begins at 2.
  const lastLine = bytes.lastIndexOf(10, -2) + 1;
  const earlier = new TextDecoder().decode(bytes.subarray(0, lastLine));
  // The first round removes the last line entirely, which leaves a sound file; the final round
  // removes only its line feed.
  for (let end = lastLine; end < bytes.length; end += 1) {
    await fs.writeFile(ref.path, bytes.subarray(0, end));
    const session = await restart().open(ref);
    const lacksOnlyLineFeed = end === bytes.length - 1;
    expect(await fileText()).toBe(lacksOnlyLineFeed ? whole : earlier);
    await session.appendMessage(userMessage("四"));
    const expected = lacksOnlyLineFeed ? "一 二𠮷\n三 四" : "一 四";
    expect(await textsOf(await restart().open(ref))).toBe(expected);
  }
});

test.each<[number, string | RegExp, string, string]>([
  [3, /.{9}$/, "", "is not valid JSON"],
  [3, /.*/, "", "is not valid JSON"],
  [3, /.*/, "[]", "is not a JSON object"],
  [1, /.*/, "", "is missing a header"],
  [1, '"version":4', '"version":"4"', "has unsupported session version"],
  [1, '"cwd"', '"parentSessionId":null,"cwd"', "has invalid parentSessionId"],
  [1, '"cwd"', '"metadata":[],"cwd"', "has invalid metadata"],
  [1, /"createdAt":\d+/, '"createdAt":1.5', "has invalid timestamp"],
  [2, '"parentId":null,', "", "has invalid parentId"],
  [2, '"main"', "null", "has invalid lane"],
  [2, '"type":"message"', '"type":"x"', "has unknown entry type x"],
  [2, /.*/, '{"kind":"x","seq":0}', "has invalid seq"],
  [4, '"kind":"entry"', '"kind":"x"', "has unknown mutation kind"],
  [3, '"seq":2', '"seq":1', "Invalid session mutation: has non-consecutive seq 1"],
  [3, '"main"', '"side"', "Invalid session mutation: references missing lane side"],
  [
    3,
    /"parentId":"[^"]+"/,
    '"parentId":null',
    "Invalid session mutation: does not chain to the lane leaf",
  ],
])(
  "damage in line %i (%s → %s) is refused, and the file is left alone",
  async (line, from, to, reason) => {
    const { fs, repo, ref, fileText } = await sessionWith("一", "二", "三");
    const lines = (await fileText()).split("\n");
    // Rows count lines from 1, the array from 0. Only the first match in the line is replaced.
    const damaged = lines.map((text, at) => (at + 1 === line ? text.replace(from, to) : text));
    await fs.writeFile(ref.path, damaged.join("\n"));
    await expect(repo.open(ref)).rejects.toMatchObject({
      code: "invalid_entry",
      message: `Invalid JSONL v4 session ${ref.path}: line ${line} ${reason}`,
    });
    // A refused file must keep its text exactly, since the damage may still be mended by hand.
    expect(await fileText()).toBe(damaged.join("\n"));
  },
);

// The values are the end of a slice: 0 writes nothing, 20 a part of the line, -1 all but its line
// feed, and undefined the whole line although failure is reported.
test.each([0, 20, -1, undefined])(
  "an append that failed after writing up to %s is undone",
  async (end) => {
    const { fs, session, ref, restart } = await sessionWith("一");
    const append = fs.appendFile.bind(fs);
    vi.spyOn(fs, "appendFile").mockImplementationOnce(async (path, text) => {
      await append(path, text.slice(0, end));
      return diskFull();
    });
    await expect(session.appendMessage(userMessage("失"))).rejects.toMatchObject({
      code: "storage",
      message: `Failed to append session ${ref.path}: disk full`,
    });
    // Nothing is appended until the tail could be checked.
    vi.spyOn(fs, "readTextFile").mockResolvedValueOnce(diskFull());
    // This append stops at reading the tail and writes nothing. The storage still knows of the
    // failed append, so the next one tries the repair again.
    await expect(session.appendMessage(userMessage("败"))).rejects.toThrow("disk full");
    await session.appendMessage(userMessage("二"));
    expect(await textsOf(await restart().open(ref))).toBe("一 二");
  },
);

test("a second opener and a fork wait for a line that is half written, and share the writer", async () => {
  const { fs, repo, session, ref, restart } = await sessionWith("一");
  const append = fs.appendFile.bind(fs);
  const opened: Promise<Session>[] = [];
  vi.spyOn(fs, "appendFile").mockImplementationOnce(async (path, text) => {
    await append(path, text.slice(0, 20));
    // Locks and storages are shared by file system, not by repo, so a second repo must meet the
    // same lock. The path with a dot in front is another spelling of the same file.
    const otherRepo = createMobileJsonlSessionRepo(fs, "sessions", webRandom);
    opened.push(otherRepo.open({ ...ref, path: `.${ref.path}` }), repo.fork(ref, { cwd: "/" }));
    await new Promise(setImmediate); // they get as far as they can
    return append(path, text.slice(20));
  });
  await session.appendMessage(userMessage("二"));
  const [second, fork] = await Promise.all(opened);
  // With a storage each, the two appends would use the same `seq`, and reopening the file would be
  // refused.
  await Promise.all([
    second?.appendMessage(userMessage("三")),
    session.appendMessage(userMessage("四")),
  ]);
  expect(await textsOf(await restart().open(ref))).toBe("一 二 三 四");
  expect(fork && (await textsOf(fork))).toBe("一 二");
});

test("a failed repair or fork leaves the directory as it was", async () => {
  const { fs, repo, ref, fileText } = await sessionWith("一");
  // Stays in force for the rest of the test, so both the fork and the repair fail at their commit
  // point.
  vi.spyOn(fs, "renameFile").mockResolvedValue(diskFull());
  await expect(repo.fork(ref, { cwd: ref.cwd })).rejects.toThrow("Failed to publish staged file");
  await fs.appendFile(ref.path, '{"kind');
  await expect(repo.open(ref)).rejects.toThrow("Failed to publish staged file");
  // The repair was staged in another file, so the torn tail is still there for a later attempt.
  expect(await fileText()).toMatch(/\n\{"kind$/);
  // Only the source file is left: the staged files of the fork and of the repair were removed.
  expect(getOrThrow(await fs.listDir("/sessions/--home-ann-novel--"))).toHaveLength(1);
});

test("ids are checked, and are unique within a working directory", async () => {
  const { repo, ref } = await sessionOnFile();
  const ids = ["one", "two", "two", "../x", "-a", ""];
  // The requests run together. The second "two" is refused even if the file of the first can't be
  // seen yet.
  const outcomes = await Promise.allSettled(ids.map((id) => repo.create({ id, cwd: ref.cwd })));
  expect(
    outcomes.map((one) => (one.status === "rejected" ? one.reason.code : "ok")).join(" "),
  ).toBe("already_exists ok already_exists invalid_payload invalid_payload invalid_payload");
  await repo.create({ id: "one", cwd: "/other", metadata: { a: 1 } });
  // The filter is resolved like the cwd of a session, so "other" finds what was created under
  // "/other".
  expect(await repo.list({ cwd: "other" })).toMatchObject([{ id: "one", metadata: { a: 1 } }]);
  await expect(repo.open({ ...ref, id: "two" })).rejects.toThrow("does not match header: two");
});

test("a listing skips damaged files, and a deleted session stays deleted", async () => {
  const { fs, repo, session, ref } = await sessionOnFile();
  expect(ref.path).toMatch(/^\/sessions\/--home-ann-novel--\/[\d-]{10}T[\d-]{12}Z_one\.jsonl$/);
  // The extension is right, so the file is looked at and left out only because its header can't be
  // read.
  await fs.writeFile("/sessions/x/damaged.jsonl", "{");
  expect(await repo.list()).toEqual([ref]);
  await repo.delete(ref);
  // The session object outlives its file. Were the change let through, the append would start a
  // new file without a header.
  await expect(session.setName("晚了")).rejects.toThrow("Session not found: one");
  await expect(repo.open(ref)).rejects.toThrow("Session not found: one");
});
