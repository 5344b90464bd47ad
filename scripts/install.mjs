// Installs the dependencies, unless they are unchanged since the last install.
// It runs before everything else, so it needs nothing but Node and npm.
import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import { existsSync, readFileSync, writeFileSync } from "node:fs";

const INSTALLED = "node_modules/.quillmere-installed";

if (!existsSync(INSTALLED) || readFileSync(INSTALLED, "utf8") !== dependenciesHash()) {
  console.log("Installing packages. The first time, this takes a few minutes…");
  // npm may refuse a lock file that an earlier npm or registry made; each later command is laxer.
  const commands = ["install", "install --no-package-lock"];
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
      const stdio = ["inherit", "inherit", "pipe"];
      const npm = spawn(`npm ${command} --no-progress`, { shell: true, stdio });
      let complaints = "";
      npm.stderr.on("data", (text) => {
        complaints += text;
        process.stderr.write(text);
      });
      const [status] = await once(npm, "close");
      if (status === 0) return true;
      // A package isn't the one that we have tested. Without the lock file, npm would take it.
      if (complaints.includes("EINTEGRITY")) return false;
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
