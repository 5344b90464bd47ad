// Installs Chromium for the tests when run as root on Linux; elsewhere says how to get it.
import { spawnSync } from "node:child_process";
import { findChromium } from "../tests/support/browser/chromium";

if (chromiumError() !== null && process.getuid?.() === 0 && process.platform === "linux") {
  console.log("Installing Chromium…");
  const command = "apt-get update -q && apt-get install -q -y chromium fonts-noto-cjk";
  spawnSync(command, { shell: true, stdio: ["ignore", "inherit", "inherit"] });
}
const message = chromiumError();
if (message !== null) {
  console.error(message);
  process.exitCode = 1;
}

function chromiumError(): string | null {
  try {
    findChromium();
    return null;
  } catch (error) {
    return String(error);
  }
}
