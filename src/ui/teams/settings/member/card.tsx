/*
 * Shows one member of a team as a card with its name, badges, description and model. Pressing the
 * body or the edit button opens the member, and the toggle in the footer switches it on or off
 * without opening it. The card holds no state: both actions go to the owner, and `member` decides
 * what is shown.
 */
import { Pressable, Text, View } from "react-native";
import type { SubagentDefinition } from "@/domain/teams/members";
import { AppButton } from "@/ui/kit/controls/app-button";
import { TeamEnableToggle } from "@/ui/teams/settings/enable-toggle";
import { useTeamStyles } from "@/ui/teams/settings/styles";
import { memberBadges, memberModelSummary } from "./labels";

interface TeamMemberCardProps {
  readonly member: SubagentDefinition;
  /**
   * Blocks the body, the edit button and the toggle together.
   */
  readonly busy: boolean;
  readonly onOpen: () => void;
  readonly onEnable: (enabled: boolean) => void;
}

/**
 * The footer stands outside the `Pressable`, so a press on the toggle does not also open the
 * member.
 */
export function TeamMemberCard({ member, busy, onOpen, onEnable }: TeamMemberCardProps) {
  const styles = useTeamStyles();
  return (
    <View style={styles.card}>
      <Pressable
        role="button"
        aria-label={`打开${member.name}成员配置`}
        accessibilityHint="编辑成员职责和模型"
        disabled={busy}
        onPress={onOpen}
        style={({ pressed }) => [styles.cardBody, pressed && styles.pressed]}
      >
        <TeamMemberSummary member={member} />
      </Pressable>
      <View style={styles.cardFooter}>
        <AppButton
          label="编辑成员"
          icon="edit"
          tone="ghost"
          accessibilityLabel={`编辑${member.name}`}
          busy={busy}
          onPress={onOpen}
        />
        <TeamEnableToggle
          label={`${member.name}启用状态`}
          value={member.enabled}
          busy={busy}
          onChange={onEnable}
        />
      </View>
    </View>
  );
}

/**
 * Cuts the description after three lines, which keeps a long one from stretching the card; the
 * badges and the model line are derived from the member on each render.
 */
function TeamMemberSummary({ member }: { readonly member: SubagentDefinition }) {
  const styles = useTeamStyles();
  return (
    <>
      <View style={styles.row}>
        <Text style={styles.heading}>{member.name}</Text>
        {memberBadges(member).map(({ id, label, accessibilityLabel }) => (
          <Text key={id} aria-label={accessibilityLabel} style={styles.badge}>
            {label}
          </Text>
        ))}
      </View>
      <Text numberOfLines={3} style={styles.text}>
        {member.description}
      </Text>
      <Text style={styles.text}>{memberModelSummary(member)}</Text>
    </>
  );
}
