// Stands in for "vitest", so that the shared contract tests run under jest too.
import { expect as jestExpect } from "@jest/globals";

export { beforeEach, describe, test } from "@jest/globals";

/** Jest refuses the message that vitest takes as a second argument. */
export const expect = (actual: unknown) => jestExpect(actual);
