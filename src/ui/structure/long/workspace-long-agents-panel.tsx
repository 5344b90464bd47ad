/*
 * Edits the writing context as a draft next to the stored text of the snapshot, and can replace an
 * eligible stored text with an upgraded one after a preview. Both ways end in `onSave`, and the
 * upgrade touches the draft only after that resolves to true. While the preview is open, the
 * editor and the save button are locked, so the draft can't change between preview and
 * confirmation.
 */
import { useState } from "react";
import { StyleSheet, Text, View } from "react-native";
import {
  LONG_AGENTS_MD_MAX_CHARACTERS,
  longAgentsMdCharacterCount,
} from "@/domain/novels/agents-md";
import type { LongStructureSnapshot } from "@/domain/novels/changes/structure-mutations";
import {
  confirmLongWritingContextUpgrade,
  previewLongWritingContextUpgrade,
} from "@/domain/novels/long-writing-context";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useUnsavedText } from "@/ui/kit/modals/unsaved-text";
import { StructureIntro } from "@/ui/structure/intro";
import { StructurePage } from "@/ui/structure/page";
import { useStructureStyles } from "@/ui/structure/styles";
import { WritingContextField } from "@/ui/structure/writing-context-field";
import { radii, spacing } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { WritingMethodUpgrade } from "./writing-method-upgrade";

interface WorkspaceLongAgentsPanelProps {
  readonly snapshot: LongStructureSnapshot;
  /** Needed to recognize the old template, which starts with the title. */
  readonly projectTitle: string;
  readonly pending: boolean;
  readonly onSave: (text: string) => Promise<boolean>;
}

/** Edits the writing context that agents receive before every turn on a novel. */
export function WorkspaceLongAgentsPanel({
  snapshot,
  projectTitle,
  pending,
  onSave,
}: WorkspaceLongAgentsPanelProps) {
  const structure = useStructureStyles();
  const styles = useStyles();
  const stored = snapshot.agentsMd;
  // The stored text seeds the draft on mount only; a newer snapshot changes `stored` and leaves
  // the draft as typed.
  const [draft, setDraft] = useState(stored);
  // Compares texts instead of tracking edits: typing a character and deleting it again leaves
  // nothing unsaved.
  useUnsavedText(draft !== stored);
  const [previewing, setPreviewing] = useState(false);
  // The field's counter and the save button both use this count, so they agree on the limit. A
  // count equal to the limit can still be saved.
  const count = longAgentsMdCharacterCount(draft);
  // Built from the stored text, not from the draft. The preview shows this same value that
  // `confirmUpgrade` turns into the new text.
  const upgrade = previewLongWritingContextUpgrade(stored, projectTitle);
  const canUpgrade = canOfferLongWritingContextUpgrade(stored, draft, projectTitle);

  const confirmUpgrade = async () => {
    // An open preview stays open when a new snapshot arrives, so eligibility is checked again at
    // the moment of confirming.
    if (!canUpgrade || pending) return;
    const method = confirmLongWritingContextUpgrade(upgrade, true);
    if (!(await onSave(method))) return;
    // The draft doesn't follow `stored`, so it must be set here; otherwise the old text would
    // count as an unsaved edit after the upgrade. A failed save returns earlier and keeps the
    // preview open.
    setDraft(method);
    setPreviewing(false);
  };

  return (
    <StructurePage>
      <StructureIntro
        title="长篇上下文"
        description="说明世界观、人物、剧情设计、正文与连续性账本五个阶段的职责；内容保存在本书 AGENTS.md。"
      />
      <WritingContextField
        label="阶段说明"
        accessibilityLabel="长篇上下文"
        placeholder="介绍五个阶段各自负责什么…"
        text={draft}
        count={count}
        maxCount={LONG_AGENTS_MD_MAX_CHARACTERS}
        editable={!pending && !previewing}
        onChange={setDraft}
      />
      {canUpgrade && !previewing && (
        <View style={styles.offer}>
          <View style={styles.offerTexts}>
            <Text style={structure.rowTitle}>升级写作方法</Text>
            <Text style={structure.rowMeta}>
              检测到未修改的旧版三条默认模板。先查看差异，再决定是否保存。
            </Text>
          </View>
          <AppButton
            compact
            label="预览升级"
            tone="secondary"
            disabled={pending}
            onPress={() => setPreviewing(true)}
          />
        </View>
      )}
      {previewing && (
        <WritingMethodUpgrade
          upgrade={upgrade}
          pending={pending}
          onCancel={() => setPreviewing(false)}
          onConfirm={() => void confirmUpgrade()}
        />
      )}
      <AppButton
        label="保存长篇上下文"
        disabled={draft === stored || count > LONG_AGENTS_MD_MAX_CHARACTERS || previewing}
        loading={pending}
        onPress={() => void onSave(draft)}
      />
    </StructurePage>
  );
}

/** Only while the editor shows exactly what is stored: an upgrade replaces all of it. */
function canOfferLongWritingContextUpgrade(stored: string, draft: string, title: string): boolean {
  // The comparison runs first, so a draft with edits is turned down whatever the template check
  // would say.
  return draft === stored && previewLongWritingContextUpgrade(stored, title).eligible;
}

/**
 * The texts ask for a width of 180 before they grow, so on a narrow card the button wraps below
 * them instead of squeezing them.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    offer: {
      flexDirection: "row",
      flexWrap: "wrap",
      alignItems: "center",
      gap: spacing.md,
      padding: spacing.md,
      borderRadius: radii.md,
      backgroundColor: colors.surfaceMuted,
    },
    offerTexts: { flexGrow: 1, flexShrink: 1, flexBasis: 180, gap: 2 },
  }),
);
