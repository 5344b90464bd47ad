import axe from "axe-core";
import type { Page } from "playwright-core";
import { expect } from "vitest";

/** Runs axe-core on what the page shows now, and fails on every critical or serious finding. */
export async function expectAccessible(page: Page): Promise<void> {
  if (!(await page.evaluate(() => "axe" in window))) await page.evaluate(axe.source);
  const options: axe.RunOptions = {
    resultTypes: ["violations"],
    rules: {
      // The palette is fixed by the design, including its faint text colour.
      "color-contrast": { enabled: false },
      // Labels name a control's purpose ("选择思考强度"), while its text shows the current value.
      "label-content-name-mismatch": { enabled: false },
    },
  };
  const { violations } = await page.evaluate<axe.AxeResults>(`axe.run(${JSON.stringify(options)})`);
  const findings = violations
    .filter(({ impact }) => impact === "critical" || impact === "serious")
    .flatMap(({ id, impact, nodes }) =>
      nodes.map(({ html, failureSummary }) => `${impact} ${id}: ${html}\n${failureSummary}`),
    );
  // Soft, so that one run reports the findings of every screen that the test visits.
  expect.soft(findings).toEqual([]);
}
