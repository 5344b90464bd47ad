import { expect, test } from "vitest";
import { startManagedApp } from "../../tests/support/apps/managed-models";
import { doneValue } from "../../tests/support/apps/outcome";
import { fillOfficialService } from "./content";
import { ADDED_PARAGRAPH } from "./scripted-writer";

test.each(["short", "script", "long"] as const)(
  "the script adds its paragraph to the open text of a %s work, again and again",
  async (workspaceType) => {
    const { service, app } = await startManagedApp();
    fillOfficialService(service);
    doneValue(await app.state.refreshManagedModels("free"));
    doneValue(await app.state.setManagedModelEnabled("quillmere-free-demo-script", true));
    doneValue(await app.state.createWorkspace({ workspaceType, title: "雨夜" }));

    for (const count of [1, 2, 3]) {
      await app.state.sendPrompt("接着写");
      await expect
        .poll(() => app.state.document.split(ADDED_PARAGRAPH).length - 1, { timeout: 10_000 })
        .toBe(count);
      await expect.poll(() => app.state.isApplyingProposal).toBe(false);
    }
  },
);
