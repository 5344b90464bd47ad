import { useState } from "react";
import { Text, View } from "react-native";
import { MARKETPLACE_CONTENT_MAX_CHARACTERS } from "@/domain/community/marketplace/content";
import type {
  MarketplacePublishGroupInput,
  MarketplacePublishInput,
  MarketplacePublishLibraryInput,
} from "@/domain/community/marketplace/publish-draft";
import { TextField } from "@/ui/community/field";
import { classLabel, dotted, entryOptions, kindLabels, numbered } from "@/ui/community/labels";
import { contentKey } from "@/ui/community/marketplace/content-key";
import { useMarketplaceStyles } from "@/ui/community/styles";
import { FormSelect } from "@/ui/kit/forms/select";
import { FormTextInput } from "@/ui/kit/forms/text-input";

/** The titles of a published group's members, by `contentKey`. */
export type GroupNames = ReadonlyMap<string, string>;

interface FieldsProps<Draft> {
  readonly draft: Draft;
  readonly pending: boolean;
  readonly onChange: (draft: Draft) => void;
}

const LONG_TEXT = { multiline: true, maxLength: MARKETPLACE_CONTENT_MAX_CHARACTERS };

export function MarketplacePublishFields({
  draft,
  groupNames,
  pending,
  onChange,
}: FieldsProps<MarketplacePublishInput> & { readonly groupNames: GroupNames }) {
  const styles = useMarketplaceStyles();
  return (
    <View style={styles.column}>
      <TextField
        label="发布标题"
        maxLength={256}
        editable={!pending}
        value={draft.title}
        onChangeText={(title) => onChange({ ...draft, title })}
      />
      <TextField
        {...LONG_TEXT}
        label="简介"
        aria-label="发布简介"
        editable={!pending}
        style={styles.multiline}
        value={draft.overview}
        onChangeText={(overview) => onChange({ ...draft, overview })}
      />
      {draft.contentType === "skill" && (
        <>
          <Text style={styles.muted}>{classLabel(draft)}</Text>
          <TextField
            {...LONG_TEXT}
            label="技能正文"
            aria-label="发布技能正文"
            editable={!pending}
            style={styles.bodyInput}
            value={draft.content}
            onChangeText={(content) => onChange({ ...draft, content })}
          />
        </>
      )}
      {draft.contentType === "library" && (
        <EntryFields draft={draft} pending={pending} onChange={onChange} />
      )}
      {draft.contentType === "group" && (
        <>
          <Text style={styles.muted}>
            {"libraries" in draft ? "按分类顺序发布本地技能库" : "保留当前远程分组成员"}
          </Text>
          {memberLines(draft, groupNames).map((line) => (
            <Text key={line} style={styles.text}>
              {line}
            </Text>
          ))}
        </>
      )}
    </View>
  );
}

function EntryFields({ draft, pending, onChange }: FieldsProps<MarketplacePublishLibraryInput>) {
  const styles = useMarketplaceStyles();
  const [position, setPosition] = useState(0);
  const entry = draft.entries[position];
  return (
    <>
      <Text style={styles.muted}>{dotted(classLabel(draft), "保持本地条目顺序")}</Text>
      <FormSelect
        title="技能条目"
        accessibilityLabel="编辑技能条目"
        options={entryOptions(draft.entries)}
        value={String(position)}
        disabled={pending}
        onChange={(chosen) => setPosition(Number(chosen))}
      />
      {entry && (
        <FormTextInput
          key={position}
          {...LONG_TEXT}
          aria-label={`${entry.title}发布正文`}
          editable={!pending}
          style={styles.bodyInput}
          value={entry.content}
          onChangeText={(content) =>
            onChange({ ...draft, entries: draft.entries.with(position, { ...entry, content }) })
          }
        />
      )}
    </>
  );
}

function memberLines(draft: MarketplacePublishGroupInput, groupNames: GroupNames): string[] {
  if ("libraries" in draft) {
    return draft.libraries.map(({ title, kind, entries }, at) =>
      numbered(at, dotted(title, kindLabels[kind], `${entries.length} 条技能`)),
    );
  }
  return draft.items.map((member, at) => {
    const unnamed = member.contentType === "library" ? "技能库" : "技能";
    return numbered(at, groupNames.get(contentKey(member)) ?? unnamed);
  });
}
