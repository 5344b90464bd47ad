/*
 * Checks which summary model a run gets when none is chosen, when the chosen one is usable, when
 * it has no key and when it no longer exists. The fallback flag is expected only where a choice
 * was made but cannot be used.
 */
import { expect, test } from "vitest";
import { modelConfig } from "../../../../tests/support/models/configs";
import { DEFAULT_CONTEXT_COMPACTION_SETTINGS } from "./context-compaction";
import { resolveContextCompactionRun } from "./run";

test.each([
  [undefined, undefined, undefined],
  ["ready", "ready", undefined],
  ["keyless", undefined, true],
  ["deleted", undefined, true],
])("the summary model %s gives %s, with the fallback flag %s", (summaryModelId, chosen, flag) => {
  const settings = {
    ...DEFAULT_CONTEXT_COMPACTION_SETTINGS,
    ...(summaryModelId && { summaryModelId }),
  };
  // "deleted" is missing from this list, while "keyless" is in it but has no entry in the key map
  // below.
  const models = [modelConfig("ready"), modelConfig("keyless")];
  const run = resolveContextCompactionRun(settings, [], models, { ready: true });
  expect([run.summaryModel?.id, run.summaryModelFallback]).toEqual([chosen, flag]);
});
