import type { Page } from "playwright-core";

/**
 * Works with what a source module exports, inside the page, as if it were here.
 *
 * Everything crosses as JSON text: the browser's own channel would mend lone surrogates.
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
        // As text, since the tools that run this file rewrite the imports in its functions.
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
