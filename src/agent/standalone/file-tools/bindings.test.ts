import { applyPatch } from "diff";
import { expect, test, vi } from "vitest";
import { createMobileExecutionEnv } from "@/agent/standalone/environment/execution-env";
import { FileError } from "@/agent/standalone/results/errors";
import { err, getOrThrow } from "@/agent/standalone/results/result";
import { contentText } from "@/agent/transport/messages/system-messages";
import { createMobileFileTools } from "./bindings";
import { describeEdit } from "./edit-details";

/** The tools over the file "f". `say` gives what the model would read. */
async function toolsOver(content: string | Uint8Array, secrets: string[] = []) {
  const env = createMobileExecutionEnv();
  await env.writeFile("f", content);
  const tools = createMobileFileTools(env, secrets);
  const call = (name: string, given: object, signal?: AbortSignal) => {
    const tool = tools.find((one) => one.name === name) ?? expect.unreachable();
    const args = { path: "f", ...given };
    return tool.execute("id", tool.prepareArguments?.(args) ?? args, signal);
  };
  const say = (...args: Parameters<typeof call>) =>
    call(...args).then(
      (result) => contentText(result.content ?? []),
      (failure: Error) => failure.message,
    );
  return { env, call, say, file: async () => getOrThrow(await env.readTextFile("f")) };
}

test.each<[string, string, object, string]>([
  [
    "a limit",
    "\uFEFFa\nb\n",
    { limit: 2 },
    "a\nb\n\n[1 more lines in file. Use offset=3 to continue.]",
  ],
  ["the empty last line", "a\nb\n", { offset: 3 }, ""],
  ["too far", "a\nb\n", { offset: 4 }, "Offset 4 is beyond end of file (3 lines total)"],
  [
    "many lines",
    "a\n".repeat(2499),
    { offset: 0 },
    `${"a\n".repeat(2000)}\n[Showing lines 1-2000 of 2500. Use offset=2001 to continue.]`,
  ],
  [
    "many bytes",
    `a\nb\n${"字".repeat(20_000)}`,
    { offset: 2 },
    "b\n\n[Showing lines 2-2 of 3 (50.0KB limit). Use offset=3 to continue.]",
  ],
  [
    "one long line",
    "字".repeat(20_000),
    {},
    "[Line 1 is 58.6KB, exceeds 50.0KB limit. Use bash: sed -n '1p' f | head -c 51200]",
  ],
])("read tells how to go on: %s", async (_name, content, args, text) => {
  expect(await (await toolsOver(content)).say("read", args)).toBe(text);
});

test("read finds a name that only looks the same, and attaches an image whole", async () => {
  const { env, call } = await toolsOver("");
  const gif = Buffer.concat([
    Buffer.from("GIF89a"),
    Uint8Array.from({ length: 200_000 }, (_, at) => at),
  ]);
  await env.writeFile("9\u202FAM.txt", gif);
  expect((await call("read", { path: "@9\u3000AM.txt" })).content).toEqual([
    { type: "text", text: "Read image file [image/gif]" },
    { type: "image", mimeType: "image/gif", data: gif.toString("base64") },
  ]);
});

const edit = (oldText: string, newText = "x") => ({ oldText, newText });

test("edits match the unedited text, and keep the byte-order mark and the line endings", async () => {
  const { call, file } = await toolsOver("\uFEFF一\r\n二\r\n三\r\n四");
  const edits = JSON.stringify([edit("三\r\n四", "$&\n二")]);
  const { details } = await call("edit", { edits, ...edit("二", "三") });
  expect(await file()).toBe("\uFEFF一\r\n三\r\n$&\r\n二");
  expect(details).toMatchObject({ firstChangedLine: 2 });
  const { patch, diff } = describeEdit("f", "一\n二\n三", "一\n两\n三");
  expect(applyPatch("一\n二\n三", patch)).toBe("一\n两\n三");
  expect(diff).toBe(" 1 一\n-2 二\n+2 两\n 3 三");
});

test.each<[object, string]>([
  [{ edits: [] }, "edits must contain at least one replacement."],
  [{ edits: [edit("b"), edit("z")] }, "edits[1].oldText was not found."],
  [edit("aa"), "occurs more than once"],
  [edit(""), "is empty"],
  [{ edits: [edit("bc"), edit("ab")] }, "edits[0].oldText overlaps edits[1]"],
  [{ ...edit("b"), path: "." }, "Could not edit file: .. Path is not a file."],
  [{ ...edit("b"), path: "g" }, "Could not edit file: g. Error code: not_found."],
])("a refused edit changes nothing: %j", async (args, text) => {
  const { say, file } = await toolsOver("aaabc");
  expect(await say("edit", args)).toContain(text);
  expect(await file()).toBe("aaabc");
});

test("changes of a file run in the order of their calls, whichever of them fail", async () => {
  const { env, say, file } = await toolsOver("a");
  const canonicalPath = env.fs.canonicalPath.bind(env.fs);
  vi.spyOn(env.fs, "canonicalPath")
    .mockResolvedValueOnce(err(new FileError("not_directory", "no key", "f")))
    .mockImplementationOnce((path) => new Promise(setImmediate).then(() => canonicalPath(path)));
  const stop = new AbortController();
  const answers = Promise.all([
    say("write", { content: "lost" }),
    say("edit", edit("a", "b")),
    say("write", { content: "stopped" }, stop.signal),
    say("edit", { ...edit("b", "c"), path: "./f" }),
  ]);
  stop.abort();
  expect(await answers).toEqual([
    "no key",
    expect.any(String),
    "Operation aborted",
    expect.any(String),
  ]);
  expect(await file()).toBe("c");
});

test("errors lose their secrets and are then cut between characters; results are untouched", async () => {
  const { say } = await toolsOver("sk-1", ["", "sk-1"]);
  const start = "No such file or directory: /sandbox/[redacted][redacted]".padEnd(399, "x");
  const path = `sk-1sk-1${start.slice(start.lastIndexOf("]") + 1)}𠮷`;
  expect(await say("read", { path })).toBe(`${start}…`);
  expect(await say("read", {})).toBe("sk-1");
});
