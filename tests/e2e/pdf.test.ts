import { type Browser, chromium } from "playwright-core";
import { afterAll, beforeAll, inject } from "vitest";
import { findChromium } from "../support/chromium";
import { inPage } from "../support/in-page";
import type { pdfReader } from "../support/pdf.page";
import { testPdfReading } from "../support/pdf-contract";

let browser: Browser;
let reader: typeof pdfReader;

// One page for all, since loading pdf.js from the sources takes seconds.
beforeAll(async () => {
  browser = await chromium.launch({ executablePath: findChromium() });
  const page = await browser.newPage();
  await page.goto(`${inject("sources")}/tests/support/blank.html`);
  reader = inPage(page, `${inject("sources")}/tests/support/pdf.page.ts`, "pdfReader");
});
afterAll(() => browser.close());

testPdfReading("in a browser", (bytes) => reader.read([...bytes]));
