/*
 * Modal for replacing the open book's worldbuilding with that of another book in two steps: first
 * a review, then a confirmation. One main button runs both, and the `impact` state decides which:
 * while it is null a press calls onReview, and once it holds a result a press calls onConfirm.
 * Choosing a source clears the impact, so the numbers on screen belong to the selected book. While
 * a review or a load is running, closing the dialog and choosing another source are blocked.
 */
import { useRef, useState } from "react";
import { Pressable, ScrollView, StyleSheet, Text, View } from "react-native";
import { AppButton } from "@/ui/kit/controls/app-button";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { IconButton } from "@/ui/kit/controls/icon-button";
import { DoubleTapGuard } from "@/ui/kit/modals/double-tap-guard";
import { ModalLayer } from "@/ui/kit/modals/layer";
import { quotedTitle } from "@/ui/kit/quoted-title";
import { useStructureStyles } from "@/ui/structure/styles";
import { useKeptFocus } from "@/ui/structure/use-kept-focus";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import type { WorldbuildingLoadImpact, WorldbuildingSource } from "./worldbuilding-load";

interface WorkspaceLongWorldbuildingSyncDialogProps {
  readonly options: readonly WorldbuildingSource[];
  readonly pending: boolean;
  /**
   * A null result leaves the dialog in its review step, so the author can press the same button
   * again.
   */
  readonly onReview: (sourceId: string) => Promise<WorldbuildingLoadImpact | null>;
  /**
   * Resolves to true when the load went through, which closes the dialog. False keeps it open with
   * the impact still shown, ready for another try.
   */
  readonly onConfirm: (sourceId: string) => Promise<boolean>;
  readonly onClose: () => void;
}

const TITLE = "加载其他书籍世界观";

/** Copies the worldbuilding of another novel, after showing what that replaces. */
export function WorkspaceLongWorldbuildingSyncDialog({
  options,
  pending,
  onReview,
  onConfirm,
  onClose,
}: WorkspaceLongWorldbuildingSyncDialogProps) {
  const structure = useStructureStyles();
  const styles = useStyles();
  // The first source is preselected, so a review can start at once; with an empty list this is
  // undefined. The initial value is read on mount alone, so options that change later do not move
  // the selection.
  const [selectedId, setSelectedId] = useState(options[0]?.id);
  const [impact, setImpact] = useState<WorldbuildingLoadImpact | null>(null);
  const [reviewing, setReviewing] = useState(false);
  // Looked up again on each render instead of storing the source itself. If the id is not among
  // the options this is undefined, which disables the main button and shows the text for no
  // sources in place of the summary.
  const selected = options.find(({ id }) => id === selectedId);
  // `pending` comes from the parent, `reviewing` covers the read started here. Either one locks
  // the controls.
  const busy = pending || reviewing;
  const keepFocus = useKeptFocus(busy);
  const body = useRef<ScrollView>(null);

  // Shared by the modal layer, the close icon and the cancel button. The buttons are also disabled
  // while busy, but the layer gets no such flag, so this check is what makes its close request
  // wait.
  const close = () => {
    if (!busy) onClose();
  };
  // The counts belong to one source. Without the reset, reviewing book A and then tapping book B
  // would offer to confirm B under A's numbers. The options are disabled while busy, so a review
  // that ends late cannot land on another selection.
  const select = (id: string) => {
    setSelectedId(id);
    setImpact(null);
  };
  const review = async (sourceId: string) => {
    // Has to come before setReviewing: in a browser it records the focused element, and disabling
    // the button would blur it first. Focus goes back there once `busy` is false again.
    keepFocus();
    setReviewing(true);
    setImpact(await onReview(sourceId));
    setReviewing(false);
  };
  // Sets no flag of its own; the controls stay locked during the load through the parent's
  // `pending`.
  const load = async (sourceId: string) => {
    if (await onConfirm(sourceId)) onClose();
  };

  return (
    <ModalLayer label={TITLE} closeLabel="关闭世界观加载" onClose={close}>
      <View role="alert" style={[structure.panel, styles.panel]}>
        <View style={structure.header}>
          <View style={structure.headerCopy}>
            <Text style={structure.eyebrow}>SYNC</Text>
            <Text role="heading" style={structure.title}>
              {TITLE}
            </Text>
          </View>
          <IconButton
            compact
            icon="close"
            accessibilityLabel="关闭"
            disabled={busy}
            onPress={close}
          />
        </View>
        <ScrollView
          ref={body}
          // Scroll the impact into view before it is confirmed; a long list could hide it.
          onContentSizeChange={() => impact && body.current?.scrollToEnd()}
          style={structure.content}
          contentContainerStyle={[structure.contentContainer, styles.body]}
        >
          <Text style={structure.introDescription}>
            加载会用来源长篇的全部世界观覆盖当前书籍。请先核对精确影响，再决定是否覆盖。
          </Text>
          <Text style={structure.rowTitle}>选择来源长篇</Text>
          <View role="radiogroup" aria-label="选择来源长篇" style={structure.formatOptions}>
            {options.map((source) => (
              <SourceOption
                key={source.id}
                source={source}
                selected={source === selected}
                disabled={busy}
                onPress={() => select(source.id)}
              />
            ))}
          </View>
          {selected ? (
            <View style={styles.summary}>
              <Text style={styles.summaryText}>
                {`将读取${quotedTitle(selected.title)}的全部世界观分类及 Markdown 正文。`}
              </Text>
              {impact && (
                <Text aria-live="polite" style={[styles.summaryText, styles.impact]}>
                  {impactText(impact)}
                </Text>
              )}
            </View>
          ) : (
            <Text style={structure.introDescription}>当前没有其他可加载的长篇书籍。</Text>
          )}
        </ScrollView>
        <View style={styles.actions}>
          <AppButton
            label="取消"
            tone="secondary"
            disabled={busy}
            style={structure.formAction}
            onPress={close}
          />
          <AppButton
            label={impact ? "确认按上述影响覆盖" : "核对同步影响"}
            tone={impact ? "danger" : "primary"}
            disabled={!selected}
            loading={busy}
            style={styles.mainAction}
            onPress={() => selected && void (impact ? load(selected.id) : review(selected.id))}
          />
        </View>
        {/* The review's button becomes the one that confirms what it shows. */}
        <DoubleTapGuard key={String(impact !== null)} />
      </View>
    </ModalLayer>
  );
}

/**
 * Worked example, counted as worldbuildingLoadImpact does: a source with two categories holding 0
 * and 3 items, loaded over a book with 4 categories, reads as 2 created, 4 deleted and 2 + 3 = 5
 * texts written.
 */
function impactText(impact: WorldbuildingLoadImpact): string {
  const { createdCategoryCount, deletedCategoryCount, writtenFileCount } = impact;
  return `将新增 ${createdCategoryCount} 个分类、删除 ${deletedCategoryCount} 个现有分类，并写入 ${writtenFileCount} 份正文。`;
}

interface SourceOptionProps {
  readonly source: WorldbuildingSource;
  readonly selected: boolean;
  readonly disabled: boolean;
  readonly onPress: () => void;
}

/**
 * The row acts as one radio button, so its label joins title and count for screen readers. The
 * pressed style comes last in the array, so its background also shows on the selected option.
 */
function SourceOption({ source, selected, disabled, onPress }: SourceOptionProps) {
  const { colors } = useTheme();
  const structure = useStructureStyles();
  const styles = useStyles();
  const { title, categoryCount } = source;
  return (
    <Pressable
      role="radio"
      aria-label={`${title}，${categoryCount} 个分类`}
      aria-checked={selected}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [
        styles.option,
        selected && styles.optionSelected,
        pressed && !disabled && styles.optionPressed,
      ]}
    >
      <View style={structure.rowCopy}>
        <Text numberOfLines={2} style={structure.rowTitle}>
          {title}
        </Text>
        <Text style={structure.rowMeta}>{categoryCount} 个世界观分类</Text>
      </View>
      {selected && <AppIcon name="check" size={18} color={colors.ink} />}
    </Pressable>
  );
}

/**
 * Listed after the shared structure styles where both apply, so the panel's 500 and 88% replace
 * the shared 560 and 90%. With flex 2 beside the cancel button's flex 1, the main button gets
 * about two thirds of the row.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    panel: { maxWidth: 500, maxHeight: "88%" },
    body: { gap: spacing.md },
    option: {
      minHeight: 56,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.md,
      paddingHorizontal: spacing.md,
      paddingVertical: spacing.xs,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radii.md,
    },
    optionSelected: { borderColor: colors.ink, backgroundColor: colors.surfaceMuted },
    optionPressed: { backgroundColor: colors.surfaceHover },
    summary: {
      gap: spacing.xxs,
      padding: spacing.md,
      borderRadius: radii.md,
      backgroundColor: colors.surfaceMuted,
    },
    summaryText: { ...typography.caption, lineHeight: 19, color: colors.muted },
    impact: { fontWeight: "600", color: colors.ink },
    actions: {
      flexDirection: "row",
      gap: spacing.sm,
      padding: spacing.lg,
      borderTopWidth: StyleSheet.hairlineWidth,
      borderTopColor: colors.borderSoft,
    },
    mainAction: { flex: 2, minWidth: 0 },
  }),
);
