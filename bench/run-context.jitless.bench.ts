import { composeProposals } from "@/application/compose-proposals";
import type { Bench } from "./run";
import { largeNovel } from "./saved-rename";

/** What a run asks of the storage in a novel of 3,000 chapters. Each follows a change of the index. */
const runContext: Bench = async (compare) => {
  const { storage, projectId, documentId, savedRename } = await largeNovel();
  const { workspacePort } = composeProposals(storage);
  const beside = ["a saved rename", savedRename] as const;

  async function buildContext(): Promise<void> {
    const request = { projectId, workspaceType: "long", activeDocumentId: documentId } as const;
    await workspacePort.loadRuntimeContext(request);
    await workspacePort.capabilities(projectId, "long");
  }
  await compare({
    what: "build a run's context",
    ours: ["in 3,000 chapters", buildContext],
    beside,
  });

  const { signal } = new AbortController();
  for (const scopeId of ["volume_15", "book_line"]) {
    const intent = { tool: "list", stage: "plot_design", scopeId } as const;
    await compare({
      what: `list the plot of ${scopeId}`,
      ours: ["in 3,000 chapters", () => workspacePort.list(projectId, "long", intent, signal)],
      beside,
    });
  }
};

export default runContext;
