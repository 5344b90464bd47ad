import { sha256Hex, utf8Encode } from "@/domain/core/sha256";

// Paths are seen from the library's folder.
export const LIBRARY_PROPOSALS_DIRECTORY = "agent/library-proposals";

/** An id may hold any character, so the file is named by its digest. */
export function libraryProposalPath(proposalId: string): string {
  return `${LIBRARY_PROPOSALS_DIRECTORY}/${sha256Hex(utf8Encode(proposalId))}.json`;
}

export function isLibraryProposalPath(path: string): boolean {
  return /^agent\/library-proposals\/[0-9a-f]{64}\.json$/.test(path);
}
