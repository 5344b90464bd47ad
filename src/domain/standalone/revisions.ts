import type { AgentBaseRevision } from "@/domain/agent/revisions";

/** Whether the second list has the same revision for every lane of the first. */
export function revisionsMatch(
  expected: readonly AgentBaseRevision[],
  actual: readonly AgentBaseRevision[],
): boolean {
  if (expected.length !== actual.length) return false;
  const revisionKey = ({ targetLane, revision }: AgentBaseRevision) =>
    JSON.stringify([targetLane, revision.kind, revision.value]);
  const known = new Set(actual.map(revisionKey));
  return expected.every((base) => known.has(revisionKey(base)));
}
