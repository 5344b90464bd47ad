/*
 * Puts the old and the new writing method side by side as an expanded diff and asks the author to
 * confirm or cancel. It keeps no state and writes nothing itself: the parent supplies the upgrade,
 * carries it out in onConfirm and reports progress through `pending`.
 */
import { StyleSheet, View } from "react-native";
import type { LongWritingContextUpgrade } from "@/domain/novels/long-writing-context";
import { AgentProposalDiff } from "@/ui/diff/agent-proposal-diff";
import { AppButton } from "@/ui/kit/controls/app-button";
import { StructureIntro } from "@/ui/structure/intro";
import { spacing } from "@/ui/theme/design-tokens";

interface WritingMethodUpgradeProps {
  readonly upgrade: LongWritingContextUpgrade;
  /**
   * While true, cancelling is disabled and the confirm button shows its loading state, so the
   * author cannot back out of an upgrade that is already being written.
   */
  readonly pending: boolean;
  readonly onCancel: () => void;
  readonly onConfirm: () => void;
}

/** Shows what an upgrade replaces, before anything is written. */
export function WritingMethodUpgrade({
  upgrade,
  pending,
  onCancel,
  onConfirm,
}: WritingMethodUpgradeProps) {
  return (
    <View role="group" aria-label="写作方法升级确认" style={layout.group}>
      <StructureIntro title="确认升级写作方法" description={upgrade.summary} />
      <AgentProposalDiff
        initiallyExpanded
        title="写作方法升级预览"
        before={upgrade.before}
        after={upgrade.after}
      />
      <View style={layout.actions}>
        <AppButton
          compact
          label="取消升级"
          tone="secondary"
          disabled={pending}
          onPress={onCancel}
        />
        <AppButton compact label="确认升级" loading={pending} onPress={onConfirm} />
      </View>
    </View>
  );
}

/**
 * The buttons keep their own width and sit at the right edge, below the diff.
 */
const layout = StyleSheet.create({
  group: { gap: spacing.md },
  actions: { flexDirection: "row", justifyContent: "flex-end", gap: spacing.sm },
});
