import type { NativeSession } from "@/domain/sync/conversations/derive";
import type { ConversationSyncConfirmed } from "@/domain/sync/conversations/local-state";
import { latestTime } from "@/domain/sync/conversations/merge";
import type { ConversationPlan } from "@/domain/sync/conversations/plan";
import type { ConversationChange, ConversationPort } from "@/domain/sync/conversations/ports";
import type { ConversationSyncSession } from "@/domain/sync/conversations/records";
import type { BookContext } from "./book-context";
import type { MessageRecords } from "./message-records";

export interface PlannedSession {
  readonly merged: ConversationSyncSession;
  readonly plan: ConversationPlan;
  readonly native: NativeSession | null;
  readonly expectedMarker: string | null;
}

/** A manifest to publish, and what the local conversation held when it was made. */
export interface SettledSession {
  readonly manifest: ConversationSyncSession;
  readonly marker: string;
  readonly confirmed: ConversationSyncConfirmed;
}

export interface AppliedPlans {
  readonly applied: readonly SettledSession[];
  readonly issue: "conversationsBusy" | "conversationsChanged" | null;
}

/** Writes merged sessions into the local conversation, all in one call of the port. */
export async function applyConversationPlans(
  { port, lease }: BookContext,
  planned: readonly PlannedSession[],
  records: MessageRecords,
): Promise<AppliedPlans> {
  if (planned.length === 0) return { applied: [], issue: null };
  if (!(await lease())) return { applied: [], issue: "conversationsBusy" };

  const changes: ConversationChange[] = [];
  for (const { merged, plan, expectedMarker } of planned) {
    const { restore, archive, remove, order } = plan;
    changes.push({
      id: merged.id,
      expectedMarker,
      createdAt: merged.createdAt,
      updatedAt: latestTime(merged),
      restore,
      archive,
      remove,
      put: await records.receive(plan.put),
      order,
    });
  }
  const results = await port.apply(changes);
  const applied = planned.flatMap((session, position) => {
    const result = results[position];
    if (result?.status !== "applied") return [];
    const confirmed = confirmedAfter(session, port);
    return { manifest: session.merged, marker: result.marker ?? "", confirmed };
  });
  return { applied, issue: applied.length < planned.length ? "conversationsChanged" : null };
}

function confirmedAfter(
  { plan, native }: PlannedSession,
  { archivedStatus }: ConversationPort,
): ConversationSyncConfirmed {
  if (!plan.archive) return { native: "live", ids: plan.order };
  const kept = archivedStatus === "absent" ? [] : (native?.messages ?? []);
  return { native: archivedStatus, ids: kept.map(({ id }) => id) };
}
