import { type Browser, type BrowserContext, chromium } from "playwright-core";
import { afterAll, afterEach, beforeAll } from "vitest";
import { findChromium } from "./chromium";

/** A common phone viewport. */
export const PHONE = { width: 412, height: 892 };

/** One Chromium for the tests of a file; each context is a device of its own. */
export function browserForTests(args: string[] = []): {
  newDevice(viewport?: typeof PHONE): Promise<BrowserContext>;
} {
  let browser: Browser;
  beforeAll(async () => {
    browser = await chromium.launch({ executablePath: findChromium(), args });
  });
  // Otherwise the pages of earlier tests would keep using the CPU.
  afterEach(() => Promise.all(browser.contexts().map((device) => device.close())));
  afterAll(() => browser.close());
  return { newDevice: (viewport = PHONE) => browser.newContext({ viewport, locale: "zh-CN" }) };
}
