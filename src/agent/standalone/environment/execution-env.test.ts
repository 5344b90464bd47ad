import { expect, test } from "vitest";
import { getOrThrow } from "@/agent/standalone/results/result";
import { createMobileExecutionEnv } from "./execution-env";

test("files are written, appended to, moved and listed from the working directory", async () => {
  const env = createMobileExecutionEnv();
  await env.writeFile("a/b/../one.md", "\uFEFF一\n");
  await env.appendFile("/sandbox/a/one.md", "二\n");
  env.cwd = "/sandbox/a";
  await env.writeFile("two.md", "replaced");
  await env.createDir("sub/deep", { recursive: true });
  await env.renameFile("one.md", "two.md");

  expect(getOrThrow(await env.readTextFile("two.md"))).toBe("\uFEFF一\n二\n");
  expect(getOrThrow(await env.readTextLines("two.md", { maxLines: 1 }))).toEqual(["\uFEFF一"]);
  expect(getOrThrow(await env.listDir("."))).toMatchObject([
    { name: "sub", kind: "directory" },
    { name: "two.md", kind: "file", path: "/sandbox/a/two.md" },
  ]);
  const temporary = getOrThrow(await env.createTempFile());
  await env.cleanup();
  expect(getOrThrow(await env.exists(temporary))).toBe(false);
  expect(await env.remove("missing", { force: true })).toMatchObject({ ok: true });
});

test("failures come back as values, and no command ever runs", async () => {
  const env = createMobileExecutionEnv();
  const abortSignal = AbortSignal.abort();
  await env.writeFile("dir/file", "");
  const results = await Promise.all([
    env.canonicalPath("missing"),
    env.readTextFile("dir"),
    env.writeFile("dir/file/below", ""),
    env.remove("dir"),
    env.writeFile("late", "", abortSignal),
    env.exec("ls"),
    env.exec("ls", { abortSignal }),
  ]);
  expect(results.map((result) => !result.ok && result.error.code).join(" ")).toBe(
    "not_found is_directory not_directory not_empty aborted shell_unavailable aborted",
  );
});
