import { useState } from "react";
import { Text, View } from "react-native";
import type {
  MarketplacePublishEntry,
  MarketplacePublishGroupLibrary,
  MarketplacePublishInput,
} from "@/domain/community/marketplace/publish-draft";
import { contentLabels, dotted, numbered, stageLabels } from "@/ui/community/labels";
import { contentKey } from "@/ui/community/marketplace/content-key";
import { ListPage } from "@/ui/community/page";
import { useMarketplaceStyles } from "@/ui/community/styles";
import { AppButton } from "@/ui/kit/controls/app-button";
import { MessageMarkdown } from "@/ui/markdown/message-markdown";
import type { GroupNames } from "./fields";

interface PublishPreviewProps {
  readonly draft: MarketplacePublishInput;
  readonly groupNames: GroupNames;
}

type Row =
  | { readonly type: "library"; readonly library: MarketplacePublishGroupLibrary }
  | { readonly type: "entry"; readonly label: string; readonly entry: MarketplacePublishEntry }
  | { readonly type: "member"; readonly label: string };

/** The draft as others will see it. At most one entry's text is open. */
export function MarketplacePublishPreview({ draft, groupNames }: PublishPreviewProps) {
  const styles = useMarketplaceStyles();
  const [openIndex, setOpenIndex] = useState<number | null>(null);

  const renderRow = (row: Row, index: number) => {
    if (row.type === "member") return <Text style={styles.text}>{row.label}</Text>;
    if (row.type === "library") {
      return (
        <View style={styles.divider}>
          <Text style={styles.title}>{row.library.title}</Text>
          <MessageMarkdown content={row.library.overview} />
        </View>
      );
    }
    const isOpen = index === openIndex;
    return (
      <View style={styles.field}>
        <AppButton
          label={row.label}
          description={stageLabels[row.entry.stageId]}
          tone="secondary"
          expanded={isOpen}
          onPress={() => setOpenIndex(isOpen ? null : index)}
        />
        {isOpen && <MessageMarkdown content={row.entry.content} />}
      </View>
    );
  };

  return (
    <ListPage
      data={rowsOf(draft, groupNames)}
      renderItem={({ item, index }) => renderRow(item, index)}
      ListHeaderComponent={
        <View style={styles.column}>
          <Text style={styles.title}>{draft.title}</Text>
          <Text style={styles.muted}>
            {dotted(contentLabels[draft.contentType], "公开分享，提交后等待审核")}
          </Text>
          <MessageMarkdown content={draft.overview} />
          {draft.contentType === "skill" && <MessageMarkdown content={draft.content} />}
        </View>
      }
    />
  );
}

function rowsOf(draft: MarketplacePublishInput, groupNames: GroupNames): Row[] {
  if (draft.contentType === "skill") return [];
  if (draft.contentType === "library") return libraryRows(draft);
  if ("libraries" in draft) return draft.libraries.flatMap(libraryRows);
  return draft.items.map((member, at) => ({
    type: "member",
    label: numbered(at, groupNames.get(contentKey(member)) ?? contentLabels[member.contentType]),
  }));
}

function libraryRows(library: MarketplacePublishGroupLibrary): Row[] {
  const entries = library.entries.map(
    (entry, at): Row => ({ type: "entry", label: numbered(at, entry.title), entry }),
  );
  return [{ type: "library", library }, ...entries];
}
