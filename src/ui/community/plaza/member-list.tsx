import { useState } from "react";
import { Text, View } from "react-native";
import { activeSubagentDraw, type SubagentDefinition } from "@/domain/teams/members";
import { AppButton } from "@/ui/kit/controls/app-button";
import { SUBAGENT_AGENT_MODE_LABELS } from "@/ui/teams/settings/member/labels";
import { Badges } from "./badges";
import { useTeamPlazaStyles } from "./styles";

export function TeamPlazaMemberList({
  members,
}: {
  readonly members: readonly SubagentDefinition[];
}) {
  const styles = useTeamPlazaStyles();
  return (
    <View style={styles.members}>
      {members.map((member, at) => (
        <View key={member.id} style={[styles.member, at > 0 && styles.memberDivider]}>
          <Member member={member} />
        </View>
      ))}
    </View>
  );
}

function Member({ member }: { readonly member: SubagentDefinition }) {
  const styles = useTeamPlazaStyles();
  const [expanded, setExpanded] = useState(false);
  const action = expanded ? "收起" : "查看";
  return (
    <>
      <View style={styles.line}>
        <Text style={[styles.title, styles.flex]}>{member.name}</Text>
        <AppButton
          label={expanded ? "收起提示词" : "查看提示词"}
          accessibilityLabel={`${action}${member.name}的提示词`}
          tone="ghost"
          compact
          expanded={expanded}
          onPress={() => setExpanded(!expanded)}
        />
      </View>
      <Badges labels={badgesOf(member)} />
      <Text style={styles.muted}>{member.description}</Text>
      {expanded && (
        <Text selectable style={styles.prompt}>
          {member.systemPrompt}
        </Text>
      )}
    </>
  );
}

function badgesOf(member: SubagentDefinition): string[] {
  const badges = [SUBAGENT_AGENT_MODE_LABELS[member.agentMode]];
  const draw = activeSubagentDraw(member);
  if (draw) badges.push(draw.countMode === "auto" ? "抽卡 · 自动" : `抽卡 ×${draw.count}`);
  badges.push("跟随主智能体模型"); // sharing removes a member's own model
  if (!member.enabled) badges.push("未启用");
  return badges;
}
