import { composeApp } from "@/application/compose";
import { memoryPlatform } from "@/platform/memory/platform";
import { files, workspace } from "./browser-device.page";

const store = composeApp({
  ...memoryPlatform(),
  claimWorkspace: () => workspace.claim(),
  files,
});

/** The app without its screens, over the browser's real files. */
export const app = {
  async start() {
    await store.getState().initialize();
    const { phase, recoveryWarnings, document } = store.getState();
    return { phase, recoveryWarnings, document };
  },

  createNovel: (title: string) =>
    store.getState().createWorkspace({ workspaceType: "long", title }),

  /** Saves in an endless loop, and logs each version that the store reports as saved. */
  async writeOn() {
    for (let sentence = 1; ; sentence += 1) {
      store.getState().updateDocument(`${"雨".repeat(20_000)}${sentence}`);
      await store.getState().flushPending();
      if (store.getState().saveState === "saved") console.info(`saved ${sentence}`);
    }
  },
};

export type AppWithoutScreens = typeof app;
