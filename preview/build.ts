import { execFile } from "node:child_process";
import { createHash } from "node:crypto";
import { readdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";

const PROJECT = join(import.meta.dirname, "..");
const SITE = join(PROJECT, "dist/web");
const BUILT_FROM = join(PROJECT, "dist/web-built-from");

/** Builds the app for the browser, unless the last build was made of these same sources. */
export async function buildSite(): Promise<string> {
  const sources = await hashOfSources();
  if (sources === (await readFile(BUILT_FROM, "utf8").catch(() => "no build yet"))) return SITE;
  console.log("Building Quillmere for the browser…");
  await rm(BUILT_FROM, { force: true }); // an interrupted build must not pass for a whole one
  await promisify(execFile)(
    process.execPath,
    [join(PROJECT, "node_modules/expo/bin/cli"), "export", "-p", "web", "--output-dir", SITE],
    { cwd: PROJECT, env: { ...process.env, EXPO_OFFLINE: "1", EXPO_NO_TELEMETRY: "1" } },
  );
  await writeFile(BUILT_FROM, sources);
  return SITE;
}

async function hashOfSources(): Promise<string> {
  const files = ["app.json", "package-lock.json", "tsconfig.json"].map((f) => join(PROJECT, f));
  for (const folder of ["src", "public"]) {
    const entries = await readdir(join(PROJECT, folder), { recursive: true, withFileTypes: true });
    files.push(...entries.filter((e) => e.isFile()).map((e) => join(e.parentPath, e.name)));
  }
  const hash = createHash("sha256");
  for (const file of files.sort()) hash.update(`${file}\0`).update(await readFile(file));
  return hash.digest("hex");
}
