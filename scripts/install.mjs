// Installs the dependencies, unless they are unchanged since the last install.
// It runs before everything else, so it needs nothing but Node and npm.
import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import { existsSync, readFileSync, writeFileSync } from "node:fs";

const INSTALLED = "node_modules/.quillmere-installed";

if (!existsSync(INSTALLED) || readFileSync(INSTALLED, "utf8") !== dependenciesHash()) {
  console.log("Installing packages. The first time, this takes a few minutes…");
  // Never without the lock file, whose hashes tell that a package is the one that we have tested.
  const commands = ["install"];
  if (!existsSync("node_modules")) commands.unshift("ci");
  if (!(await installWithFirstThatWorks(commands))) process.exit(1);
  writeFileSync(INSTALLED, dependenciesHash());
}
// Also where npm is told to run no install scripts.
await import("./prepare-pdfjs.mjs");
await import("./prepare-qr-decoder.mjs");

async function installWithFirstThatWorks(commands) {
  const started = Date.now();
  // npm shows its own spinner only in a terminal, and even there no count.
  const progress = setInterval(() => {
    const seconds = Math.round((Date.now() - started) / 1000);
    console.log(`  ${seconds} s: ${unpackedOfAll()} packages unpacked`);
  }, 5000);
  try {
    for (const command of commands) {
      const npm = spawn(`npm ${command} --no-progress`, { shell: true, stdio: "inherit" });
      const [status] = await once(npm, "exit");
      if (status === 0) return true;
    }
    return false;
  } finally {
    clearInterval(progress);
  }
}

function unpackedOfAll() {
  const { packages } = JSON.parse(readFileSync("package-lock.json", "utf8"));
  const folders = Object.keys(packages).filter((folder) => folder && !packages[folder].optional);
  const unpacked = folders.filter((folder) => existsSync(`${folder}/package.json`));
  return `${unpacked.length} of ${folders.length}`;
}

function dependenciesHash() {
  const { dependencies, devDependencies } = JSON.parse(readFileSync("package.json", "utf8"));
  return createHash("sha256")
    .update(JSON.stringify([dependencies, devDependencies]))
    .update(readFileSync("package-lock.json"))
    .digest("hex");
}
