import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { readdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";

const PROJECT = join(import.meta.dirname, "..");
const SITE = join(PROJECT, "dist/web");
const BUILT_FROM = join(SITE, ".built-from");

/** Builds the app for the browser, unless the last build was made of these same sources. */
export async function buildSite(): Promise<string> {
  const sources = await hashOfSources(PROJECT);
  if (sources === (await readFile(BUILT_FROM, "utf8").catch(() => "no build yet"))) return SITE;
  console.log("Building Quillmere for the browser. The first time, this takes a minute or two…");
  await rm(SITE, { recursive: true, force: true });
  const { status } = spawnSync(
    process.execPath,
    ["node_modules/expo/bin/cli", "export", "-p", "web", "--output-dir", SITE],
    {
      cwd: PROJECT,
      env: { ...process.env, EXPO_OFFLINE: "1", EXPO_NO_TELEMETRY: "1" },
      stdio: ["ignore", "inherit", "inherit"],
    },
  );
  if (status !== 0) throw new Error("The build failed.");
  await writeFile(BUILT_FROM, sources); // last, so that an interrupted build does not count
  return SITE;
}

/** All that can change the build: the app itself, and every setting at the top of the project. */
export async function hashOfSources(project: string): Promise<string> {
  const top = await readdir(project, { withFileTypes: true });
  const nested = ["src", "public"].map((folder) =>
    readdir(join(project, folder), { recursive: true, withFileTypes: true }),
  );
  const files = [top, ...(await Promise.all(nested))]
    .flat()
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name));
  const hash = createHash("sha256");
  for (const file of files.sort()) hash.update(`${file}\0`).update(await readFile(file));
  return hash.digest("hex");
}
