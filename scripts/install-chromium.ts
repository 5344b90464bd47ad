// Gets the browser for the tests where that takes no password; elsewhere says how to get it.
import { spawnSync } from "node:child_process";
import { findChromium } from "../tests/support/chromium";

if (missing() !== null && process.getuid?.() === 0 && process.platform === "linux") {
  console.log("Installing Chromium…");
  const command = "apt-get update -q && apt-get install -q -y chromium fonts-noto-cjk";
  spawnSync(command, { shell: true, stdio: ["ignore", "ignore", "inherit"] });
}
const message = missing();
if (message !== null) {
  console.error(message);
  process.exitCode = 1;
}

function missing(): string | null {
  try {
    findChromium();
    return null;
  } catch (error) {
    return String(error);
  }
}
