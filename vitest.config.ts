/*
 * Splits the tests into a unit and a browser project, both inheriting the "@" alias through
 * extends.
 */
import { join } from "node:path";
import { defineConfig } from "vitest/config";

/**
 * Projects with a lower groupOrder run first and the default is 0, so the browser tests start
 * after the unit tests and do not compete with them.
 */
export default defineConfig({
  resolve: { alias: { "@": join(import.meta.dirname, "src") } },
  test: {
    projects: [
      {
        extends: true,
        test: {
          name: "unit",
          include: ["{src,preview,lint}/**/*.test.{ts,tsx}"],
          setupFiles: "tests/support/unit-setup.ts",
          testTimeout: 30_000, // a busy machine is no fault
        },
      },
      {
        extends: true,
        test: {
          name: "browser",
          include: ["tests/e2e/**/*.test.ts"],
          globalSetup: "tests/support/browser/setup.ts",
          maxWorkers: "50%", // each worker drives a Chromium with several processes
          sequence: { groupOrder: 1 },
          testTimeout: 90_000,
          hookTimeout: 30_000,
          expect: { poll: { timeout: 10_000 } },
        },
      },
    ],
  },
});
