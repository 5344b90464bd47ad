import { join } from "node:path";
import { chromium, type Page } from "playwright-core";
import { build } from "vite";
import { findChromium } from "../tests/support/browser/chromium";

/** Opens a page with the exports of a module in `bundle`, built as the app is: for production. */
export async function openBundledPage(module: string): Promise<Page> {
  const root = join(import.meta.dirname, "..");
  const built = await build({
    configFile: false,
    root,
    logLevel: "error",
    resolve: {
      alias: { "@": join(root, "src"), "react-native": "react-native-web" },
      extensions: [".web.tsx", ".web.ts", ".tsx", ".ts", ".mjs", ".js"],
    },
    define: { "process.env.NODE_ENV": JSON.stringify("production") },
    build: {
      write: false,
      lib: { entry: join(import.meta.dirname, module), formats: ["iife"], name: "bundle" },
    },
  });
  const [output] = [built].flat();
  if (!output || !("output" in output)) throw new Error(`Nothing was built of ${module}.`);
  const browser = await chromium.launch({ executablePath: findChromium() });
  const page = await browser.newPage();
  await page.addScriptTag({ content: output.output[0].code });
  page.once("close", () => void browser.close());
  return page;
}
