import type { NativeSession } from "@/domain/sync/conversations/derive";
import type {
  ConversationSyncConfirmed,
  ConversationSyncLocalSession,
} from "@/domain/sync/conversations/local-state";
import { latestTime } from "@/domain/sync/conversations/merge";
import type { ConversationPlan } from "@/domain/sync/conversations/plan";
import type { ConversationChange, ConversationPort } from "@/domain/sync/conversations/ports";
import type {
  ConversationSyncRef,
  ConversationSyncSession,
} from "@/domain/sync/conversations/records";
import type { BookContext } from "./book-context";
import type { MessageRecords } from "./message-records";

export interface PlannedSession {
  readonly merged: ConversationSyncSession;
  readonly plan: ConversationPlan;
  readonly native: NativeSession | null;
  readonly expectedMarker: string | null;
  /** The stored manifest that the next run starts from if this one breaks off. */
  readonly ref: ConversationSyncRef | null;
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
  { port, local, lease, note }: BookContext,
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
    return { ...session, manifest: session.merged, marker: result.marker ?? "", confirmed };
  });
  if (applied.length > 0) {
    await note(Object.fromEntries(applied.map((one) => [one.merged.id, unpublished(one, local)])));
  }
  return { applied, issue: applied.length < planned.length ? "conversationsChanged" : null };
}

/**
 * Holds until the merged manifest is published. The empty marker makes the next run look at the
 * session again, and what was here before may be a removal that no manifest has yet.
 */
function unpublished(
  { merged, ref, confirmed }: PlannedSession & Pick<SettledSession, "confirmed">,
  local: BookContext["local"],
): ConversationSyncLocalSession {
  const before = local.get(merged.id)?.confirmed.ids ?? [];
  const ids = [...new Set([...before, ...confirmed.ids])];
  return { ref, marker: "", confirmed: { ...confirmed, ids } };
}

function confirmedAfter(
  { plan, native }: PlannedSession,
  { archivedStatus }: ConversationPort,
): ConversationSyncConfirmed {
  if (!plan.archive) return { native: "live", ids: plan.order };
  const kept = archivedStatus === "absent" ? [] : (native?.messages ?? []);
  return { native: archivedStatus, ids: kept.map(({ id }) => id) };
}
