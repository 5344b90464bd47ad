/*
 * Reads a stored index as version 2, converting a version 1 index on the way.
 */
import * as v from "valibot";
import { parse, rules, safeParse } from "@/domain/core/schema";
import { createWorkspaceStableId } from "@/domain/core/workspace-ids";
import { longWorkspaceIndexSchema } from "./version-1";
import type { FirstIndex } from "./version-1-records";
import { type OldCommit, type SecondIndex, secondIndexSchema } from "./version-2-records";
import { validateSecondIndex } from "./version-2-rules";

export const longWorkspaceIndexV2Schema = v.pipe(
  secondIndexSchema,
  rules((index, addIssue) => validateSecondIndex(index, addIssue)),
);

/** Reads an old index of either version as version 2. */
export function parseOrMigrateLongWorkspaceIndexV2(stored: unknown): SecondIndex {
  const result = safeParse(longWorkspaceIndexV2Schema, stored);
  // If version 2 refuses the value, its issues are dropped and the version 1 parse decides,
  // throwing if it fails too.
  return result.success ? result.output : migrateLongWorkspaceIndexV1ToV2(stored);
}

function migrateLongWorkspaceIndexV1ToV2(stored: unknown): SecondIndex {
  const index = parse(longWorkspaceIndexSchema, stored);
  // The result is parsed again because version 2 asks for more, such as a written body for each
  // committed chapter.
  return parse(longWorkspaceIndexV2Schema, {
    ...index,
    schemaVersion: 2,
    plot: {
      ...index.plot,
      events: [],
      connections: [],
      placements: [],
      foreshadows: [],
      foreshadowBeats: [],
    },
    ledger: { ...index.ledger, commits: index.ledger.commits.map(batchOfOne) },
  });
}

/**
 * The chapter id is taken out of the rest, since the strict version 2 schema would refuse the
 * leftover key.
 */
function batchOfOne({
  chapterCardId,
  ...commit
}: FirstIndex["ledger"]["commits"][number]): OldCommit {
  // Ids that share their first 80 characters still give different batches, as sequences are
  // unique.
  const token = commit.id.replace("commit_", "").slice(0, 80);
  return {
    ...commit,
    batchId: createWorkspaceStableId("batch", `legacy_${commit.sequence.toString(36)}_${token}`),
    chapterCardIds: [chapterCardId],
    checkpointChapterId: chapterCardId,
    verifiedForeshadowBeatIds: [],
  };
}
