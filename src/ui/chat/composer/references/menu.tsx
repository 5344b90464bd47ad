/*
 * Shows the candidates for the reference being typed, in a scrolling panel just above the
 * composer. The trigger selects the texts and the source: team members for #, the loaded skills
 * and materials for the others. The list is filtered by the typed query, and a spinner or a
 * message takes its place when there is nothing to offer. A choice goes back to the caller as a
 * label, and the caller changes the draft.
 */
import { ActivityIndicator, Platform, ScrollView, StyleSheet, Text, View } from "react-native";
import { AppButton } from "@/ui/kit/controls/app-button";
import { control, radii, shadows, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import type { ComposerResources } from "./resources";
import {
  type ComposerReference,
  composerReferenceDomain,
  filterComposerReferences,
  type ReferenceMatch,
} from "./rules";
import { useTapGuard } from "./use-tap-guard";

export interface ComposerReferenceMenuProps {
  readonly match: ReferenceMatch;
  readonly resources: ComposerResources;
  /**
   * Undefined is treated like an empty list.
   */
  readonly teamMembers: readonly ComposerReference[] | undefined;
  readonly onClose: () => void;
  readonly onRetry: () => void;
  readonly onSelect: (label: string) => void;
}

interface Placement {
  readonly maxHeight: number;
  /** The height of the composer below the menu. */
  readonly bottom: number;
}

const BROWSE_HINT = "输入名称搜索，上下滑动浏览，轻点插入";
/**
 * Needs an entry for each trigger, since the menu looks up its title, hint, action and empty text
 * by the trigger in the match.
 */
const TEXTS = {
  "/": {
    title: "调用技能",
    hint: BROWSE_HINT,
    action: "插入技能",
    none: "当前作品暂无可用的绑定技能",
  },
  "@": {
    title: "引用素材",
    hint: BROWSE_HINT,
    action: "插入素材",
    none: "当前作品暂无可用的绑定素材",
  },
  "#": {
    title: "指派团队成员",
    hint: "输入名称搜索团队成员，任务会交给该成员",
    action: "指派成员",
    none: "当前团队没有已启用的成员",
  },
} as const;

/** A browser would blur the text box on the press, which closes the menu before the click. */
const KEEPS_FOCUS =
  Platform.OS === "web" ? { onMouseDown: (event: Event) => event.preventDefault() } : {};

/** The candidates for the reference that is being typed. */
export function ComposerReferenceMenu({
  match,
  resources,
  teamMembers = [],
  maxHeight,
  bottom,
  onClose,
  onRetry,
  onSelect,
}: ComposerReferenceMenuProps & Placement) {
  const styles = useStyles();
  // The buttons lie inside a scrolling list, so closing, retrying and selecting all ask isTap
  // first, and a press that the guard rejects does nothing. A new action in this list needs the
  // same check.
  const { isTap, scrollProps } = useTapGuard();
  const { title, hint } = TEXTS[match.trigger];
  // Team members don't come from the resource store. Wrapping them as a ready source lets the same
  // list draw them, and keeps them available while the skills and materials are loading or have
  // failed.
  const source: ComposerResources =
    match.trigger === "#" ? { phase: "ready", options: teamMembers, omittedCount: 0 } : resources;
  return (
    <View
      {...KEEPS_FOCUS}
      role="group"
      aria-label={title}
      style={[styles.menu, { maxHeight, bottom: bottom + spacing.sm }]}
    >
      <ScrollView
        {...scrollProps}
        nestedScrollEnabled
        keyboardShouldPersistTaps="always"
        keyboardDismissMode="none"
        contentContainerStyle={styles.content}
      >
        <View style={styles.heading}>
          <View style={styles.titles}>
            <Text role="heading" style={styles.title}>{`${match.trigger} ${title}`}</Text>
            <Text style={styles.hint}>{hint}</Text>
          </View>
          <AppButton
            label="关闭"
            tone="ghost"
            accessibilityLabel="关闭候选列表"
            style={styles.close}
            onPress={() => isTap() && onClose()}
          />
        </View>
        <Candidates
          match={match}
          source={source}
          onRetry={() => isTap() && onRetry()}
          onSelect={(label) => isTap() && onSelect(label)}
        />
        {source.omittedCount > 0 && (
          <Text style={[styles.hint, styles.footer]}>
            {`资源较多，当前列表不完整（另有 ${source.omittedCount} 项未展示）。`}
          </Text>
        )}
      </ScrollView>
    </View>
  );
}

interface CandidatesProps
  extends Pick<ComposerReferenceMenuProps, "match" | "onRetry" | "onSelect"> {
  readonly source: ComposerResources;
}

function Candidates({ match, source, onRetry, onSelect }: CandidatesProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  const { phase } = source;
  // This comes before the filter, because the options are empty until the phase is "ready" and the
  // menu would claim that nothing is bound. "idle" counts as loading too: it is also the phase
  // given while the store still holds another work's resources.
  if (phase === "idle" || phase === "loading" || phase === "saving") {
    return (
      <View aria-busy role="group" aria-label="正在加载资源列表" style={styles.status}>
        <ActivityIndicator aria-hidden color={colors.muted} />
        <Text style={styles.statusText}>正在加载…</Text>
      </View>
    );
  }
  // Right after the trigger the query is empty and matches all options of the trigger's domain.
  // The filter also searches the detail line, so a candidate may appear whose label lacks the
  // typed text.
  const options = filterComposerReferences(source.options, match);
  if (options.length === 0) {
    return (
      <View style={styles.status}>
        <Text aria-live="polite" style={styles.statusText}>
          {emptyText(source, match)}
        </Text>
        {phase === "error" && <AppButton label="重试加载资源" tone="secondary" onPress={onRetry} />}
      </View>
    );
  }
  // The label alone is passed on, since a reference is inserted into the draft as plain text
  // behind its trigger.
  return options.map(({ id, label, detail }) => (
    <AppButton
      key={id}
      label={label}
      description={detail}
      tone="ghost"
      accessibilityLabel={`${TEXTS[match.trigger].action}：${label}`}
      onPress={() => onSelect(label)}
    />
  ));
}

function emptyText({ phase, options }: ComposerResources, { trigger }: ReferenceMatch): string {
  if (phase === "error") return "资源列表加载失败";
  if (phase === "unavailable") return "当前作品暂不可用，请先选择作品";
  const hasOthers = options.some(({ domain }) => domain === composerReferenceDomain(trigger));
  return hasOthers ? "没有匹配的条目，试试其他名称" : TEXTS[trigger].none;
}

/**
 * The titles may shrink below their text's width, so a long hint wraps and leaves the close button
 * its touch size.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    menu: {
      ...shadows.composer,
      position: "absolute",
      left: spacing.lg,
      right: spacing.lg,
      overflow: "hidden",
      borderWidth: 1,
      borderColor: colors.border,
      borderRadius: radii.lg,
      backgroundColor: colors.surface,
    },
    content: { paddingVertical: spacing.xxs },
    heading: { flexDirection: "row", alignItems: "center", paddingLeft: spacing.lg },
    titles: { flex: 1, minWidth: 0 },
    title: { ...typography.caption, fontWeight: "600", color: colors.ink },
    hint: { ...typography.micro, fontWeight: "400", color: colors.faint },
    close: { minWidth: control.minimumTouchTarget },
    status: { alignItems: "center", gap: spacing.sm, padding: spacing.lg },
    statusText: { ...typography.caption, color: colors.muted },
    footer: { paddingHorizontal: spacing.lg, paddingVertical: spacing.sm },
  }),
);
