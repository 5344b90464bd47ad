/*
 * Runs the shared checks for reading PDFs inside Chromium, with the reader loaded into one blank
 * page that the tests share.
 */
import { type Browser, chromium } from "playwright-core";
import { afterAll, beforeAll, inject } from "vitest";
import { findChromium } from "../support/browser/chromium";
import { inPage } from "../support/browser/in-page";
import type { pdfReader } from "../support/browser/pdf.page";
import { testPdfReading } from "../support/documents/pdf-contract";

let browser: Browser;
let reader: typeof pdfReader;

// One page for all, since loading pdf.js from the sources takes seconds.
beforeAll(async () => {
  browser = await chromium.launch({ executablePath: findChromium() });
  const page = await browser.newPage();
  await page.goto(`${inject("sources")}/tests/support/browser/blank.html`);
  reader = inPage(page, `${inject("sources")}/tests/support/browser/pdf.page.ts`, "pdfReader");
});
afterAll(() => browser.close());

// The reader exists once beforeAll has run, so it is looked up at each call. The bytes enter the
// page as a plain array of numbers.
testPdfReading("in a browser", (bytes) => reader.read([...bytes]));
