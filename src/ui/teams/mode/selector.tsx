/*
 * Shows the current agent mode in the composer and opens a sheet to switch between normal and team
 * mode. Dropdown and sheet each read the mode from the app store, so neither keeps a copy that
 * could go stale. Mounting asks the store to load the team catalog; whether team mode can be
 * chosen then follows from that catalog and the workspace type of the open document. If team mode
 * is on without usable members, an effect asks the store to go back to normal.
 */
import { useEffect, useRef, useState } from "react";
import { isTeamOperationPending } from "@/application/busy-flags";
import type { AppState } from "@/application/state";
import type { AgentTeamMode } from "@/application/teams/selection";
import { type AgentTeamCatalogSnapshot, availableTeamMemberCount } from "@/domain/teams/catalog";
import { useAppStore } from "@/ui/app-store";
import { ComposerDropdown } from "@/ui/chat/composer/dropdown";
import { ComposerChoiceModal } from "@/ui/chat/sheets/choice-sheet";
import { AppButton } from "@/ui/kit/controls/app-button";

const MODE_LABELS = { normal: "普通模式", team: "团队模式" } as const;

/**
 * A conversation without a mode counts as normal.
 */
const currentMode = (app: AppState) => app.conversation.agentTeamMode ?? "normal";
const hasUsableMembers = (app: AppState) =>
  availableTeamMemberCount(app.agentTeamCatalog, app.activeDocument?.workspaceType) > 0;

/** Chooses whether the next run may delegate to a team. The store reports a refusal. */
export function AgentTeamModeSelector({ disabled }: { readonly disabled: boolean }) {
  const label = MODE_LABELS[useAppStore(currentMode)];
  const hasDocument = useAppStore((app) => app.activeDocument !== null);
  const loadAgentTeams = useAppStore((app) => app.loadAgentTeams);
  const [open, setOpen] = useState(false);
  // The void keeps the call's result from being returned, since React would take an effect's
  // return value for its cleanup.
  useEffect(() => void loadAgentTeams(), [loadAgentTeams]);
  // Called before the early return because hooks must run on each render, so it also watches while
  // no document is open.
  useReturnToNormalMode(!disabled);
  if (!hasDocument) return null;
  return (
    <>
      <ComposerDropdown
        label={label}
        accessibilityLabel={`选择智能体运行模式，当前为${label}`}
        expanded={open}
        disabled={disabled}
        onPress={() => setOpen(true)}
      />
      {open && <ModeSheet disabled={disabled} onClose={() => setOpen(false)} />}
    </>
  );
}

/** Leaves team mode without members: once for a catalog and session, so a refusal can't loop. */
function useReturnToNormalMode(enabled: boolean): void {
  const catalog = useAppStore((app) => app.agentTeamCatalog);
  const sessionId = useAppStore((app) => app.conversation.activeSessionId);
  // The pending test keeps the effect from judging the members while a team operation is still
  // under way.
  const lacksTeam = useAppStore(
    (app) => currentMode(app) === "team" && !isTeamOperationPending(app) && !hasUsableMembers(app),
  );
  const selectMode = useAppStore((app) => app.selectAgentTeamMode);
  // A ref rather than state, so that noting an attempt doesn't cause a render.
  const tried = useRef<{ catalog: AgentTeamCatalogSnapshot; sessionId: typeof sessionId }>(null);
  useEffect(() => {
    if (!enabled || !lacksTeam || catalog === null) return;
    // The catalog is compared by identity: a new snapshot object or another session permits one
    // more attempt, even if the members are the same.
    if (tried.current?.catalog === catalog && tried.current.sessionId === sessionId) return;
    // Noted before the call, so an effect that runs while the switch is in progress already sees
    // the attempt.
    tried.current = { catalog, sessionId };
    void selectMode("normal");
  }, [enabled, lacksTeam, catalog, sessionId, selectMode]);
}

interface ModeSheetProps {
  readonly disabled: boolean;
  readonly onClose: () => void;
}

function ModeSheet({ disabled, onClose }: ModeSheetProps) {
  const mode = useAppStore(currentMode);
  // The reload button shows when there is neither a catalog nor a pending operation, as after a
  // load that left the catalog null.
  const isLoaded = useAppStore((app) => app.agentTeamCatalog !== null);
  const isPending = useAppStore(isTeamOperationPending);
  const hasMembers = useAppStore(hasUsableMembers);
  const loadAgentTeams = useAppStore((app) => app.loadAgentTeams);
  const selectMode = useAppStore((app) => app.selectAgentTeamMode);
  // Any status other than done leaves the sheet open, so the user can choose again.
  const select = async (chosen: AgentTeamMode) => {
    if ((await selectMode(chosen)).status === "done") onClose();
  };
  return (
    <ComposerChoiceModal
      title="智能体运行模式"
      subtitle="选择下一轮智能体的协作方式"
      closeLabel="关闭智能体运行模式选择"
      value={mode}
      options={[
        {
          value: "normal",
          label: MODE_LABELS.normal,
          icon: "user",
          description: "使用当前主智能体，也可调用已启用的内置资料库管理子智能体。",
          disabled,
        },
        {
          value: "team",
          label: MODE_LABELS.team,
          icon: "sparkles",
          description: isPending ? "正在加载智能体团队配置…" : teamDescription(hasMembers),
          disabled: disabled || isPending || !hasMembers,
        },
      ]}
      footer={
        !isLoaded &&
        !isPending && <AppButton tone="ghost" label="重新加载" onPress={() => loadAgentTeams()} />
      }
      onSelect={select}
      onClose={onClose}
    />
  );
}

function teamDescription(hasMembers: boolean): string {
  return hasMembers
    ? "允许当前主智能体调用已启用团队中的子智能体。"
    : "当前没有可用团队，请到左侧目录的「智能体团队」中配置并启用。";
}
