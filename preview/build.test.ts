import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { hashOfSources } from "./build";

test("a change anywhere in the app asks for a new build, and nothing else does", async () => {
  const project = await mkdtemp(join(tmpdir(), "project-"));
  onTestFinished(() => rm(project, { recursive: true }));
  for (const folder of ["src/ui/kit", "public", "dist"]) {
    await mkdir(join(project, folder), { recursive: true });
  }
  const hashAfter = async (file: string) => {
    await writeFile(join(project, file), "changed");
    return hashOfSources(project);
  };
  const changes = ["src/ui/kit/button.tsx", "public/index.html", "app.json", "metro.config.js"];
  const hashes = [await hashOfSources(project)];
  for (const file of changes) hashes.push(await hashAfter(file));
  expect(new Set(hashes).size).toBe(hashes.length);
  expect(await hashAfter("dist/old.js")).toBe(hashes.at(-1));
});
