import { composeApp } from "@/application/compose";
import { memoryPlatform } from "@/platform/memory/memory-platform";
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
    const { phase, recoveryWarnings, workspaceTrees, document, conversation } = store.getState();
    return {
      phase,
      recoveryWarnings,
      works: workspaceTrees.map(({ label }) => label),
      document,
      messages: conversation.messages.map(({ content, status }) => `${status}: ${content}`),
    };
  },

  createWork: (workspaceType: "short" | "script" | "long", title: string) =>
    store.getState().createWorkspace({ workspaceType, title }),

  async write(text: string) {
    store.getState().updateDocument(text);
    await store.getState().flushPending();
  },

  async renameFirstChapter(title: string) {
    const projectId = store.getState().activeDocument?.projectId ?? "";
    const structure = await store.getState().loadWorkspaceLongStructure(projectId);
    const [chapter] = structure?.chapterCards ?? [];
    if (!structure || !chapter) throw new Error("No novel is open.");
    const change = {
      type: "update-chapter",
      chapterCardId: chapter.id,
      expectedTitle: chapter.title,
      expectedPrimaryArcId: chapter.primaryArcId,
      title,
      primaryArcId: chapter.primaryArcId,
    } as const;
    await store.getState().mutateWorkspaceLongStructure(projectId, structure.revision, change);
    if (store.getState().lastError) throw new Error(store.getState().lastError?.message);
  },

  /** As a run does it: the last message grows, and is saved every now and then. */
  async streamReply(words: readonly string[]) {
    const { conversation } = store.getState();
    const createdAt = new Date().toISOString();
    for (let said = 1; said <= words.length; said += 1) {
      const content = words.slice(0, said).join("");
      const reply = {
        id: "reply",
        role: "assistant",
        status: said < words.length ? "streaming" : "complete",
        content,
        createdAt,
        proposalIds: [],
      } as const;
      store.setState({ conversation: { ...conversation, messages: [reply] } });
      await store.getState().flushPending();
    }
  },
};

export type AppWithoutScreens = typeof app;
