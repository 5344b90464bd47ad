import { openLibrarySelection } from "@/application/libraries/state";
import type { QuillmereService } from "@/application/service";
import type { StoreAccess } from "@/application/state";
import { isSettledLibraryProposal } from "@/domain/catalog/library/proposal";
import type { LibraryAddress } from "@/domain/catalog/library/selection";

export interface WaitingChangesActions {
  /**
   * How many changes wait for the author in a conversation of the open work or library. They can only
   * be decided there, so they are lost with it.
   */
  countWaitingChanges(sessionId: string): Promise<number>;
}

export function createWaitingChangesActions(
  { get }: StoreAccess,
  { agentState, libraryManagement }: Pick<QuillmereService, "agentState" | "libraryManagement">,
): WaitingChangesActions {
  async function countInLibrary(library: LibraryAddress, sessionId: string): Promise<number> {
    const proposals = await libraryManagement.loadProposals(library, sessionId);
    return proposals.filter((proposal) => !isSettledLibraryProposal(proposal)).length;
  }

  return {
    async countWaitingChanges(sessionId) {
      const { activeDocument, catalogLibraries } = get();
      const open = openLibrarySelection(get());
      if (open) return countInLibrary(open, sessionId);
      if (!activeDocument) return 0;
      // The work's agent may have had libraries changed that are no longer bound to it.
      const { materials = [], skills = [] } = catalogLibraries ?? {};
      const libraries = [
        ...materials.map(({ id }) => ({ domain: "material", libraryId: id }) as const),
        ...skills.map(({ id }) => ({ domain: "skill", libraryId: id }) as const),
      ];
      const counts = await Promise.all([
        agentState.countReviewable(activeDocument.projectId, sessionId),
        // In a library that can't be read, nothing can be decided.
        ...libraries.map((library) => countInLibrary(library, sessionId).catch(() => 0)),
      ]);
      return counts.reduce((sum, count) => sum + count, 0);
    },
  };
}
