import { execFile } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { cp, mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { gzipSync } from "node:zlib";
import { expect, onTestFinished, test } from "vitest";

const SCRIPT = join(import.meta.dirname, "../scripts/install.mjs");
const MANIFEST = { name: "lamp", version: "1.0.0" };
const PACKAGE = gzipSync(tarOf("package/package.json", JSON.stringify(MANIFEST)));

test.each([
  ["installs a package that is the locked one", PACKAGE, true],
  ["installs no other in its place, also when npm is told to be silent", Buffer.from("x"), false],
])("%s", async (_, locked, isInstalled) => {
  const folder = await mkdtemp(join(tmpdir(), "install-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  await mkdir(join(folder, "scripts"));
  await cp(SCRIPT, join(folder, "scripts/install.mjs"));
  for (const name of ["pdfjs", "qr-decoder"]) {
    await writeFile(join(folder, `scripts/prepare-${name}.mjs`), "");
  }
  const project = { name: "app", version: "1.0.0", dependencies: { lamp: "1.0.0" } };
  const packages = {
    "": project,
    "node_modules/lamp": { version: "1.0.0", integrity: integrityOf(locked) },
  };
  const lock = { ...project, lockfileVersion: 3, requires: true, packages };
  await writeFile(join(folder, "package.json"), JSON.stringify(project));
  await writeFile(join(folder, "package-lock.json"), JSON.stringify(lock));

  const env = {
    ...process.env,
    npm_config_registry: await startRegistry(),
    npm_config_cache: join(folder, "cache"),
    npm_config_audit: "false",
    npm_config_loglevel: "silent",
  };
  const run = promisify(execFile)(process.execPath, ["scripts/install.mjs"], { cwd: folder, env });
  expect(await run.then(() => true).catch(() => false)).toBe(isInstalled);
  expect(existsSync(join(folder, "node_modules/lamp"))).toBe(isInstalled);
});

/** It has one package, and vouches for it. */
async function startRegistry(): Promise<string> {
  const server = createServer(({ url }, response) => {
    if (url?.endsWith(".tgz")) return response.end(PACKAGE);
    const dist = { integrity: integrityOf(PACKAGE), tarball: `${address}lamp/-/lamp-1.0.0.tgz` };
    const versions = { "1.0.0": { ...MANIFEST, dist } };
    return response.end(
      JSON.stringify({ name: "lamp", "dist-tags": { latest: "1.0.0" }, versions }),
    );
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    server.close();
    server.closeAllConnections();
  });
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  return address;
}

function integrityOf(bytes: Buffer): string {
  return `sha512-${createHash("sha512").update(bytes).digest("base64")}`;
}

function tarOf(name: string, content: string): Buffer {
  const header = Buffer.alloc(512);
  header.write(name);
  header.write("0000644", 100);
  header.write(content.length.toString(8).padStart(11, "0"), 124);
  header.write("        0", 148);
  const sum = header.reduce((total, byte) => total + byte, 0);
  header.write(`${sum.toString(8).padStart(6, "0")}\0 `, 148);
  return Buffer.concat([header, Buffer.from(content.padEnd(512, "\0")), Buffer.alloc(1024)]);
}
