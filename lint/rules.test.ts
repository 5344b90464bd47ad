import { spawnSync } from "node:child_process";
import { cpSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join, posix } from "node:path";
import { expect, onTestFinished, test } from "vitest";

const PROJECT = join(import.meta.dirname, "..");

test("the linter refuses imports across the layers, types included", () => {
  const refused: readonly (readonly [folder: string, module: string])[] = [
    ["ui/editor", "@/storage/books/repository"],
    ["ui/editor", "@/agent/loop/loop"],
    ["ui/editor", "@/services/models/service"],
    ["ui/editor", "@/platform/phone/files"],
    ["ui/kit/forms", "@/ui/app-store"],
    ["ui/kit/forms", "@/application/store"],
    ["ui/kit/forms", "@/ui/editor/screen"],
    ["domain/books", "node:fs"],
    ["domain/books", "zustand"],
    ["domain/books", "typebox"],
    ["domain/books", "@/storage/books/repository"],
    ["domain/core", "@/domain/novels/chapters"],
    ["domain/core", "../novels/chapters"],
    ["domain/core", "./../novels/chapters"],
    ["storage/books", "@/agent/loop/loop"],
    ["agent/loop", "@/storage/books/repository"],
    ["services/models", "@/application/store"],
    ["application/saving", "@/ui/app-store"],
    ["application/saving", "react-native"],
    // Nothing in the app's bundle reaches a standalone folder or its libraries.
    ["domain/books", "@/domain/standalone/catalog"],
    ["storage/sync", "@/domain/standalone/sync-models"],
    ["ui/sync", "@/domain/standalone/sync-versions"],
    [".", "./agent/standalone/mobile-agent"],
    ["agent", "./standalone/mobile-agent"],
    ["agent/loop", "@/agent/standalone/results/result"],
    ["agent/loop", "yaml"],
    ["services/models", "@/agent/standalone/sessions/session"],
    ["application/runs", "@/agent/standalone/mobile-agent"],
    ["ui/chat", "@/agent/standalone/mobile-agent"],
    ["agent/standalone/sessions", "@/storage/books/repository"],
  ];
  const files = refused.map(
    ([folder, module], at) =>
      [
        posix.join("src", folder, `case-${at}.ts`),
        `import type { A } from "${module}";\nexport type B = A;`,
      ] as const,
  );
  expect(notReported(files, lint(files), "noRestrictedImports")).toEqual([]);
});

test("the linter refuses a cycle through types", () => {
  const files = [
    ["src/domain/a.ts", 'import type { B } from "./b";\nexport type A = B[];'],
    ["src/domain/b.ts", 'import type { A } from "./a";\nexport type B = { a: A };'],
  ] as const;
  expect(notReported(files, lint(files), "noImportCycles")).toEqual([]);
});

test("the linter refuses what the phone lacks and the types cannot hide", () => {
  const files = using([
    "signal.reason",
    "options.signal?.reason",
    "controller.signal.reason",
    "signal.throwIfAborted()",
    "signal?.throwIfAborted()",
    "controller.abort(new Error())",
    "Symbol.dispose",
    "Atomics.isLockFree(1)",
    "new FinalizationRegistry(() => {})",
    "WebAssembly.Module",
    "async () => (a ? null : { b: await a() })",
    "async () => (a ? [1, ...(await a())] : null)",
  ]);
  expect(notReported(files, lint(files), "plugin|noRestrictedGlobals")).toEqual([]);
});

test("the types offer what the phone has or we add, and nothing else", () => {
  const lacking = using([
    "new Uint8Array().toSorted()",
    "new Uint8Array().toReversed()",
    "new Uint8Array().with(0, 1)",
    "Object.groupBy([1], String)",
    "Map.groupBy([1], String)",
    "Promise.withResolvers()",
    "Promise.try(() => 1)",
    "Array.fromAsync([1])",
    "new Set([1]).values().map(String)",
    'RegExp.escape("a")',
    "/a/v",
    "new Uint8Array().toBase64()",
    "new ArrayBuffer(1).resize(2)",
    "new Intl.Segmenter()",
  ]);
  const offered = ["src/offered.ts", "export const a = [1].toSorted().with(0, 2).at(0);"] as const;
  const report = run([...lacking, offered], "tsc", []);
  expect(notReported(lacking, report, "error")).toEqual([]);
  expect(report).not.toContain("offered.ts");
});

type Files = readonly (readonly [path: string, source: string])[];

function using(expressions: readonly string[]): Files {
  return expressions.map((code, at) => [`src/agent/case-${at}.ts`, `export const a = ${code};`]);
}

function notReported(files: Files, report: string, rule: string): Files {
  const lines = report.split("\n").filter((line) => new RegExp(rule).test(line));
  return files.filter(([path]) => !lines.some((line) => line.includes(path)));
}

function lint(files: Files): string {
  const options = ["--reporter=github", "--max-diagnostics=none", "--vcs-enabled=false"];
  return run(files, "biome", ["lint", ...options, "src"]);
}

/** Runs a tool with the project's settings over a temporary project of just these files. */
function run(files: Files, tool: string, options: readonly string[]): string {
  const folder = mkdtempSync(join(tmpdir(), "quillmere-lint-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const settings = ["biome.jsonc", "lint/phone-engine.grit", "tsconfig.json"];
  for (const file of [...settings, "src/platform/engine.d.ts"]) {
    cpSync(join(PROJECT, file), join(folder, file));
  }
  symlinkSync(join(PROJECT, "node_modules"), join(folder, "node_modules"), "junction");
  for (const [path, source] of files) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), source);
  }
  const command = join(PROJECT, "node_modules/.bin", tool);
  const { stdout, stderr } = spawnSync(command, options, { cwd: folder, encoding: "utf8" });
  return stdout + stderr;
}
