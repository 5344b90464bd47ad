/*
 * Draws one team as a card with its type, name, member counts, a menu button and a switch. It
 * holds no state: flags come in as props and each action goes out through a callback, so the
 * parent decides what opens and what is saved. Pressing the card body and pressing the configure
 * button do the same thing.
 */
import { Pressable, Text, View } from "react-native";
import { type AgentTeamProfile, teamMembers } from "@/domain/teams/profile";
import { AppButton } from "@/ui/kit/controls/app-button";
import { IconButton } from "@/ui/kit/controls/icon-button";
import { TeamEnableToggle } from "./enable-toggle";
import { useTeamStyles } from "./styles";

/**
 * Keyed by the team's `workspaceType`.
 */
export const teamTypeLabels = { short: "短篇", script: "剧本", long: "长篇" } as const;

interface TeamCardProps {
  readonly team: AgentTeamProfile;
  /**
   * Comes from the parent and not from `team`; it sets both the frame and the switch.
   */
  readonly enabled: boolean;
  /**
   * Blocks the controls of the whole card, while `saving` only adds the spinner to its switch.
   */
  readonly busy: boolean;
  /** The change of this card's switch is being saved. */
  readonly saving: boolean;
  readonly actionsOpen?: boolean;
  readonly onOpen: () => void;
  readonly onActions: () => void;
  readonly onEnable: (enabled: boolean) => void;
}

/**
 * The menu button and the footer sit beside the pressable body and not inside it, so using them
 * does not also open the team.
 */
export function TeamCard({
  team,
  enabled,
  busy,
  saving,
  actionsOpen = false,
  onOpen,
  onActions,
  onEnable,
}: TeamCardProps) {
  const styles = useTeamStyles();
  return (
    <View style={[styles.card, enabled && styles.cardEnabled]}>
      <Pressable
        role="button"
        aria-label={`打开${team.name}成员配置`}
        accessibilityHint="查看和配置团队成员"
        aria-busy={busy}
        disabled={busy}
        onPress={() => onOpen()}
        style={({ pressed }) => [styles.cardBody, pressed && !busy && styles.pressed]}
      >
        <View style={[styles.headingRow, styles.cardHeading]}>
          <Text style={styles.badge}>{teamTypeLabels[team.workspaceType]}</Text>
          <Text style={[styles.heading, styles.equal]}>{team.name}</Text>
        </View>
        <Text style={styles.text}>{memberSummary(team)}</Text>
      </Pressable>
      <View style={styles.cardActions}>
        <IconButton
          icon="more"
          accessibilityLabel={`${team.name}更多操作`}
          busy={busy}
          expanded={actionsOpen}
          selected={actionsOpen}
          onPress={() => onActions()}
        />
      </View>
      <View style={styles.cardFooter}>
        <AppButton
          label="配置成员"
          icon="edit"
          tone="ghost"
          accessibilityLabel={`配置${team.name}`}
          busy={busy}
          onPress={() => onOpen()}
        />
        <TeamEnableToggle
          label={`${team.name}启用状态`}
          value={enabled}
          busy={busy}
          loading={saving}
          onChange={onEnable}
        />
      </View>
    </View>
  );
}

function memberSummary(team: AgentTeamProfile): string {
  const members = teamMembers(team);
  // An empty team gets a hint instead of zeros. Otherwise both counts are shown: three members
  // with one disabled give "3 位成员 · 2 位已启用".
  if (members.length === 0) return "暂无成员，添加后即可参与协作";
  return `${members.length} 位成员 · ${members.filter(({ enabled }) => enabled).length} 位已启用`;
}
