import type { Page } from "playwright-core";

/**
 * A proxy that calls the methods of a module's export inside the page.
 *
 * Arguments and results cross as JSON text, since Playwright's serialization replaces lone
 * surrogates.
 */
export function inPage<Remote extends object>(
  page: Page,
  module: string,
  exported: string,
): Remote {
  return new Proxy({} as Remote, {
    get: (_, method) => {
      if (method === "then") return undefined; // or `await` would take it for a promise
      return async (...args: readonly unknown[]) => {
        const call = JSON.stringify([exported, method, args]);
        // A string, since Vitest would rewrite the `import()` in a function.
        const answer = await page.evaluate<string | undefined>(
          `import(${JSON.stringify(module)}).then(async (module) => {
            const [exported, method, args] = ${call};
            return JSON.stringify(await module[exported][method](...args));
          })`,
        );
        return answer === undefined ? undefined : JSON.parse(answer);
      };
    },
  });
}
