/*
 * Crashes a page in the middle of its writing and reads, from a second page of the same device,
 * what it left behind. One test checks each step of the scripted scenarios, the other the app
 * itself through three rounds of writing and crashing. Both work because storage belongs to the
 * browser context, which outlives its pages.
 */
import type { BrowserContext } from "playwright-core";
import { expect, inject, test } from "vitest";
import type { AppWithoutScreens } from "../support/browser/app.page";
import type { ScenariosInPage } from "../support/browser/crash-scenarios.page";
import { inPage } from "../support/browser/in-page";
import { browserForTests } from "../support/browser/pages";
import { CRASH_SCENARIOS, expectedOf } from "../support/disk/crash-scenarios";

const browser = browserForTests();

test.each(Object.entries(CRASH_SCENARIOS))(
  "%s is applied fully or not at all, at whichever step the page is killed",
  async (name, scenario) => {
    const device = await browser.newDevice();
    const dying = await openPage(device);
    const steps = await dying.scenarios.stopAtEveryStep(name);
    expect(steps).toBeGreaterThan(0);
    await dying.kill();

    const { scenarios } = await openPage(device);
    // Goes one step past the last, and only that one counts as confirmed: with 3 steps it reads 1
    // to 4 and passes true for 4 alone.
    for (let step = 1; step <= steps + 1; step += 1) {
      const found = await scenarios.found(step);
      const confirmed = step > steps;
      expect(found, `step ${step}`).toMatchObject(expectedOf(scenario, found, confirmed));
    }
    await device.close();
  },
);

test("a page that is killed in the middle of saving keeps all that it showed as saved", async () => {
  const device = await browser.newDevice();
  let opened = await openPage(device);
  await opened.app.start();
  await opened.app.createNovel("长夜");

  for (const sentences of [1, 4, 9]) {
    // Listens before the writing starts, or a quick message could pass unheard.
    const saved = opened.page.waitForEvent(
      "console",
      (line) => line.text() === `saved ${sentences}`,
    );
    opened.app.writeOn().catch(() => {}); // the page dies before it can answer
    await saved;
    await opened.kill();

    opened = await openPage(device);
    const { phase, document } = await opened.app.start();
    expect(phase).toBe("ready");
    // More sentences than announced are fine, since more may be saved before the crash. A text of
    // another shape gives NaN, which fails the comparison.
    expect(Number(/^雨{20000}(\d+)$/.exec(document)?.[1])).toBeGreaterThanOrEqual(sentences);
  }
});

async function openPage(device: BrowserContext) {
  const page = await device.newPage();
  await page.goto(`${inject("sources")}/tests/support/browser/blank.html`);
  const debug = await device.newCDPSession(page);
  return {
    page,
    app: inPage<AppWithoutScreens>(page, "/tests/support/browser/app.page.ts", "app"),
    scenarios: inPage<ScenariosInPage>(
      page,
      "/tests/support/browser/crash-scenarios.page.ts",
      "scenarios",
    ),
    kill: async () => {
      const dead = page.waitForEvent("crash");
      debug.send("Page.crash").catch(() => {}); // the crashed page never replies
      await dead;
    },
  };
}
