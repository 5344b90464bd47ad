// Installs the packages that the project names, unless this folder has exactly them already.
// It runs before everything else, so it needs nothing but Node and npm.
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";

const INSTALLED = "node_modules/.quillmere-installed";

if (!existsSync(INSTALLED) || readFileSync(INSTALLED, "utf8") !== wanted()) {
  console.log("Installing packages…");
  // npm may refuse a lock file that an earlier npm or registry made; the later ways are laxer.
  const ways = ["install", "install --no-package-lock"];
  if (!existsSync("node_modules")) ways.unshift("ci");
  const installed = ways.some(
    (way) =>
      spawnSync(`npm ${way}`, { shell: true, stdio: ["ignore", "ignore", "inherit"] }).status === 0,
  );
  if (!installed) process.exit(1);
  writeFileSync(INSTALLED, wanted());
}

function wanted() {
  const { dependencies, devDependencies } = JSON.parse(readFileSync("package.json", "utf8"));
  return createHash("sha256")
    .update(JSON.stringify([dependencies, devDependencies]))
    .update(readFileSync("package-lock.json"))
    .digest("hex");
}
