import { execFileSync, type StdioOptions } from "node:child_process";
import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";

const NAMES = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable"];

/** Where the browser for the tests is: in CHROMIUM, or on the PATH. */
export function findChromium(): string | undefined {
  if (process.env.CHROMIUM) return process.env.CHROMIUM;
  const folders = (process.env.PATH ?? "").split(delimiter);
  return folders.flatMap((folder) => NAMES.map((name) => join(folder, name))).find(isExecutable);
}

/** Installs Chromium where that takes no password; elsewhere it says how to get it. */
export function ensureChromium(): string {
  const found = findChromium() ?? installChromium();
  if (found === undefined) {
    throw new Error("The browser tests need Chromium: install it, or set CHROMIUM to its path.");
  }
  return found;
}

function installChromium(): string | undefined {
  if (process.getuid?.() !== 0 || process.platform !== "linux") return undefined;
  console.log("Installing Chromium…");
  const options: { stdio: StdioOptions } = { stdio: ["ignore", "ignore", "inherit"] };
  try {
    execFileSync("apt-get", ["update", "-q"], options);
    execFileSync("apt-get", ["install", "-q", "-y", "chromium", "fonts-noto-cjk"], options);
  } catch {
    return undefined; // the caller says what to do instead
  }
  return findChromium();
}

function isExecutable(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
