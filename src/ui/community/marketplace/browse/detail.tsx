import { useState } from "react";
import { Text, View } from "react-native";
import type {
  MarketplaceContentDetail,
  MarketplaceContentRef,
  MarketplaceSkillDetail,
} from "@/domain/community/marketplace/content";
import {
  classLabel,
  contentLabels,
  dotted,
  entryOptions,
  stageLabels,
  statusLabels,
} from "@/ui/community/labels";
import { contentKey } from "@/ui/community/marketplace/content-key";
import { useMarketplaceStyles } from "@/ui/community/styles";
import { AppButton } from "@/ui/kit/controls/app-button";
import { FormSelect } from "@/ui/kit/forms/select";
import { MessageMarkdown } from "@/ui/markdown/message-markdown";

interface MarketplaceDetailProps {
  readonly detail: MarketplaceContentDetail;
  readonly pending: boolean;
  readonly onMember: (member: MarketplaceContentRef) => void;
}

export function MarketplaceDetail({ detail, pending, onMember }: MarketplaceDetailProps) {
  const styles = useMarketplaceStyles();
  return (
    <View style={styles.column}>
      <Text style={styles.title}>{detail.title}</Text>
      <Text style={styles.muted}>
        {dotted(
          contentLabels[detail.contentType],
          `v${detail.version}`,
          statusLabels[detail.status],
          `${detail.downloadCount} 次下载`,
        )}
      </Text>
      {detail.overview !== "" && <MessageMarkdown content={detail.overview} />}
      {detail.contentType === "skill" && (
        <>
          <Text style={styles.muted}>{classLabel(detail)}</Text>
          <MessageMarkdown content={detail.content} />
        </>
      )}
      {detail.contentType === "library" && <LibrarySkills skills={detail.skills} />}
      {detail.contentType === "group" &&
        detail.items.map((member) => (
          <AppButton
            key={contentKey(member)}
            label={member.title}
            description={dotted(contentLabels[member.contentType], `${member.itemCount} 条技能`)}
            tone="secondary"
            disabled={pending}
            onPress={() => onMember(member)}
          />
        ))}
    </View>
  );
}

function LibrarySkills({ skills }: { readonly skills: readonly MarketplaceSkillDetail[] }) {
  const styles = useMarketplaceStyles();
  const [position, setPosition] = useState("0");
  const skill = skills[Number(position)] ?? skills[0];
  if (!skill) return null;
  return (
    <>
      <FormSelect
        title="技能条目"
        accessibilityLabel="查看技能库条目"
        options={entryOptions(skills)}
        value={position}
        onChange={setPosition}
      />
      <View style={styles.divider}>
        <Text style={styles.title}>{skill.title}</Text>
        <Text style={styles.muted}>{stageLabels[skill.stageId]}</Text>
        <MessageMarkdown content={skill.content} />
      </View>
    </>
  );
}
