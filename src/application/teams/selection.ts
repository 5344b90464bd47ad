/*
 * Switches the open conversation between normal and team mode and saves the choice at once. A
 * request is first checked against the busy flags, an open library and the number of usable team
 * members, then run through the workspace gate. The new mode is shown before it is saved, and a
 * failed save puts the old one back if the same conversation still shows the new mode.
 */
import { isBlocked } from "@/application/busy-flags";
import type { WorkspaceGate } from "@/application/gate";
import { isLibraryOpen } from "@/application/libraries/state";
import { BUSY, DONE, type Outcome } from "@/application/outcome";
import type { ConversationPersistence } from "@/application/saving/conversation-persistence";
import type { StoreAccess } from "@/application/state";
import type { AppError } from "@/domain/core/app-error";
import { availableTeamMemberCount } from "@/domain/teams/catalog";

export type AgentTeamMode = "normal" | "team";

export interface AgentTeamSelection {
  /** Whether the next run of the open conversation delegates to a team. A run doesn't block it. */
  selectAgentTeamMode(mode: AgentTeamMode): Promise<Outcome>;
}

interface SelectionOptions {
  readonly store: StoreAccess;
  readonly gate: WorkspaceGate;
  readonly conversations: ConversationPersistence;
  now(): string;
}

const NO_USABLE_TEAM: AppError = {
  code: "configuration",
  message: "当前智能体没有已启用且含可用成员的团队，请先到智能体团队设置中配置。",
};

export function createAgentTeamSelection({
  store: { get, set },
  gate,
  conversations,
  now,
}: SelectionOptions): AgentTeamSelection {
  async function selectAgentTeamMode(mode: AgentTeamMode): Promise<Outcome> {
    if (isBlocked(get(), "team-mode") || isLibraryOpen(get())) return BUSY;
    const { agentTeamCatalog, activeDocument, conversation } = get();
    const memberCount = availableTeamMemberCount(agentTeamCatalog, activeDocument?.workspaceType);
    if (mode === "team" && memberCount === 0) return gate.refuse(NO_USABLE_TEAM);
    // A conversation without a stored mode counts as normal, so choosing "normal" there is done at
    // once and writes nothing.
    const previous = conversation.agentTeamMode ?? "normal";
    return previous === mode ? DONE : gate.run("team-mode", () => switchMode(previous, mode));
  }

  /** Only the mode is put back after a failure: a run may have added to the conversation. */
  async function switchMode(previous: AgentTeamMode, mode: AgentTeamMode): Promise<void> {
    show(mode);
    // Captured after the new mode is shown, or the old mode would be saved.
    const saved = conversations.captureConversation();
    try {
      await conversations.persistConversationNow(saved);
    } catch (failure) {
      // Captured again, because another project or session may have been opened during the save;
      // the old mode must not land there.
      const { projectId, conversation } = conversations.captureConversation();
      const isStillShown =
        projectId === saved.projectId &&
        conversation.activeSessionId === saved.conversation.activeSessionId &&
        conversation.agentTeamMode === mode;
      if (isStillShown) show(previous);
      // Thrown on so that the gate learns of the failure.
      throw failure;
    }
  }

  function show(agentTeamMode: AgentTeamMode): void {
    // Reads the conversation afresh, so messages that a run added during the save are kept.
    set({ conversation: { ...get().conversation, agentTeamMode, updatedAt: now() } });
  }

  return { selectAgentTeamMode };
}
