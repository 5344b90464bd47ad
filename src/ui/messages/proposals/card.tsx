/*
 * Draws one proposal as a card: a header with a status chip, the summary, the list of changes, and
 * a footer with the decisions. The card keeps no state of its own; the label, footer text and tone
 * are derived from the model and `busy` on each render. Button presses leave through the callbacks
 * in `actions`, carrying the proposal's id and revision, and the outcome shows once the parent
 * passes a new model. Two separate button rows share the work: one beside the summary for opening
 * and undoing, one in the footer for accepting, rejecting and retrying.
 */
import { StyleSheet, Text, View } from "react-native";
import type { AgentProposalReservation } from "@/domain/proposals/proposal";
import { AppButton } from "@/ui/kit/controls/app-button";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import type { AgentProposalCardModel } from "./card-model";
import {
  agentProposalShowsReviewDetails,
  agentProposalStatusPresentation,
  cardFooterMessage,
  cardStatusLabel,
} from "./card-status";
import { AgentProposalPreviews } from "./previews";
import { ReviewDetails } from "./review-details";

/**
 * Returns nothing, so progress and failure reach the card only through later props.
 */
export type DecideProposal = (request: AgentProposalReservation) => void;

/**
 * The three decisions are required together, while undoing and opening the target are optional and
 * their buttons vanish without a handler.
 */
export interface ProposalCardActions {
  readonly onApprove: DecideProposal;
  readonly onReject: DecideProposal;
  readonly onRetry: DecideProposal;
  readonly onDiscard?: DecideProposal | undefined;
  readonly onOpenTarget?: (() => void) | undefined;
}

interface AgentProposalCardProps {
  readonly model: AgentProposalCardModel;
  /** Without them the card is read-only. */
  readonly actions?: ProposalCardActions | undefined;
  /** A decision on this proposal is in flight. */
  readonly busy?: boolean;
  /** Inside a row of the change summary: no header, and inline diffs that always show. */
  readonly embedded?: boolean | undefined;
}

/**
 * Unlike in the card's props, `actions` is required here, because the card mounts either button
 * row only when it has actions.
 */
interface ButtonsProps {
  readonly model: AgentProposalCardModel;
  readonly actions: ProposalCardActions;
  readonly busy: boolean;
}

/**
 * Each tone maps to a pair of theme colour names, first the text and then the chip background. The
 * keys also define which tones the header accepts, so a new tone needs its pair here.
 */
const CHIP_COLORS = {
  info: ["info", "infoSoft"],
  success: ["success", "successSoft"],
  danger: ["danger", "dangerSoft"],
  muted: ["faint", "surfaceMuted"],
} as const;

/** One proposal, with what it changes and the decisions that its status allows. */
export function AgentProposalCard({
  model,
  actions,
  busy = false,
  embedded = false,
}: AgentProposalCardProps) {
  const styles = useProposalCardStyles();
  // Computed once for both the chip and the group's accessible name. An embedded card has no chip,
  // so there the accessible name is the only place that carries this label.
  const statusLabel = cardStatusLabel(model, busy);
  // An undefined message removes the whole footer, and the decision buttons with it. Pending,
  // conflict and error have default messages, so the statuses that need a decision keep their
  // footer.
  const footerMessage = cardFooterMessage(model);
  const { tone, liveMode } = agentProposalStatusPresentation(model.status);
  // Only conflict and error have the danger tone, so this colours the border and the message for
  // exactly those two. An embedded card takes its own style and gets no red border.
  const hasFailed = tone === "danger";
  return (
    <View
      role="group"
      aria-label={`写作修改提案，${model.objectLabel}，${statusLabel}`}
      style={embedded ? styles.embedded : [styles.card, hasFailed && styles.failedCard]}
    >
      {!embedded && (
        <ProposalCardHeader
          title={model.objectLabel}
          statusLabel={statusLabel}
          tone={tone}
          liveMode={liveMode}
        />
      )}
      <View style={styles.section}>
        <Text style={styles.summary}>{model.summary}</Text>
        {actions && <SummaryButtons model={model} actions={actions} busy={busy} />}
      </View>
      <AgentProposalPreviews
        key={model.proposalId}
        previews={model.documentPreviews}
        initializedDocumentLabels={model.initializedDocumentLabels}
        embedded={embedded}
        startsOpen={model.losesTexts && agentProposalShowsReviewDetails(model.status)}
      >
        {agentProposalShowsReviewDetails(model.status) && <ReviewDetails model={model} />}
      </AgentProposalPreviews>
      {footerMessage !== undefined && (
        <View style={[styles.section, styles.footer]}>
          <Text numberOfLines={3} style={[styles.message, hasFailed && styles.failedMessage]}>
            {footerMessage}
          </Text>
          {actions && <DecisionButtons model={model} actions={actions} busy={busy} />}
        </View>
      )}
    </View>
  );
}

interface HeaderProps {
  readonly title: string;
  readonly tone: keyof typeof CHIP_COLORS;
  /**
   * Only "assertive" gives the chip the alert role; "polite" and "off" both give it the status
   * role.
   */
  readonly liveMode: "polite" | "assertive" | "off";
  readonly statusLabel: string;
}

/**
 * Takes plain values instead of a card model, so it can also head something that is not a proposal
 * card.
 */
export function ProposalCardHeader({ title, statusLabel, tone, liveMode }: HeaderProps) {
  const { colors } = useTheme();
  const styles = useProposalCardStyles();
  // The pair holds names, not colours; they are looked up in the current theme, so the chip
  // follows a theme change.
  const [color, background] = CHIP_COLORS[tone];
  return (
    <View style={styles.header}>
      <AppIcon name="edit" size={15} color={colors.muted} />
      <Text role="heading" numberOfLines={2} style={styles.title}>
        {title}
      </Text>
      <View
        accessible
        role={liveMode === "assertive" ? "alert" : "status"}
        aria-label={`提案状态：${statusLabel}`}
        aria-live={liveMode}
        style={[styles.chip, { backgroundColor: colors[background] }]}
      >
        <Text style={[typography.micro, { color: colors[color] }]}>{statusLabel}</Text>
      </View>
    </View>
  );
}

/**
 * Undoing needs both the model's permission and a handler. While a decision is in flight the undo
 * button shows as loading, but opening the target stays available, as it decides nothing.
 */
function SummaryButtons({ model, actions: { onOpenTarget, onDiscard }, busy }: ButtonsProps) {
  const styles = useProposalCardStyles();
  return (
    <View style={styles.buttons}>
      {onOpenTarget && (
        <AppButton
          compact
          tone="ghost"
          style={styles.ghost}
          icon="file"
          label="跳转文件"
          accessibilityLabel={`跳转文件：${model.targetLabel}`}
          onPress={onOpenTarget}
        />
      )}
      {model.canDiscard && onDiscard && (
        <AppButton
          compact
          tone="ghost"
          style={styles.ghost}
          icon="undo"
          label="撤销修改"
          loading={busy}
          onPress={deciding(onDiscard, model)}
        />
      )}
    </View>
  );
}

/**
 * Reject stays the same for each open status, while the main button switches between approving and
 * retrying. A pending proposal calls `onApprove`; one in conflict or error calls `onRetry` under
 * the label 重新确认.
 */
function DecisionButtons({ model, actions, busy }: ButtonsProps) {
  const styles = useProposalCardStyles();
  const { status } = model;
  const hasFailed = status === "conflict" || status === "error";
  // Accepting, applied and rejected proposals get no buttons. An accepting card still shows its
  // footer message, so this check is what keeps a second decision from being offered there.
  if (!hasFailed && status !== "pending") return null;
  return (
    <View style={styles.buttons}>
      <AppButton
        compact
        tone="secondary"
        label="拒绝"
        disabled={busy}
        onPress={deciding(actions.onReject, model)}
      />
      <AppButton
        compact
        label={hasFailed ? "重新确认" : "接受并保存"}
        loading={busy}
        onPress={deciding(hasFailed ? actions.onRetry : actions.onApprove, model)}
      />
    </View>
  );
}

/** The decision names the revision that the author saw. */
function deciding(
  decide: DecideProposal,
  { proposalId, proposalRevision }: AgentProposalCardModel,
) {
  // The id and revision are captured when the button renders. If the card was drawn at revision 3
  // and the proposal has since moved to 4, a press on that button still sends 3, which lets the
  // receiver tell the two apart.
  return () => decide({ proposalId, proposalRevision });
}

/**
 * The factory reads WRAPPING_TEXT, which is declared further down, so it must not run before this
 * module has finished loading.
 */
export const useProposalCardStyles = themedStyles((colors) =>
  StyleSheet.create({
    card: {
      overflow: "hidden",
      marginVertical: spacing.xxs,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radii.lg,
      backgroundColor: colors.surface,
    },
    failedCard: { borderColor: colors.danger },
    embedded: { backgroundColor: colors.canvas },
    header: {
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.sm,
      paddingHorizontal: spacing.md,
      paddingTop: spacing.md,
    },
    title: { ...typography.treePrimary, flex: 1, color: colors.ink },
    chip: {
      maxWidth: "50%",
      paddingHorizontal: spacing.sm,
      paddingVertical: 3,
      borderRadius: radii.round,
    },
    // A text with buttons at its end; they move below it when the text would get too narrow.
    section: {
      flexDirection: "row",
      flexWrap: "wrap",
      alignItems: "center",
      justifyContent: "flex-end",
      columnGap: spacing.sm,
      rowGap: spacing.sm,
      paddingHorizontal: spacing.md,
      paddingVertical: spacing.sm,
    },
    summary: { ...WRAPPING_TEXT, color: colors.ink },
    footer: {
      paddingVertical: spacing.md,
      borderTopWidth: StyleSheet.hairlineWidth,
      borderTopColor: colors.borderSoft,
    },
    message: { ...WRAPPING_TEXT, flexBasis: 170, color: colors.muted },
    failedMessage: { color: colors.danger },
    ghost: { paddingHorizontal: spacing.xxs },
    buttons: { flexDirection: "row", gap: spacing.sm },
  }),
);

/**
 * The basis decides when a row wraps, and the growth then fills what is left. With buttons 150
 * wide, a summary stays beside them while the row's inner width is at least 280 plus the column
 * gap; below that they wrap. The footer message raises the basis to 170 and so wraps earlier.
 */
const WRAPPING_TEXT = {
  ...typography.caption,
  flexGrow: 1,
  flexBasis: 130,
  fontWeight: "400",
  lineHeight: 19,
} as const;
