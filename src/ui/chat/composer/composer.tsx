/*
 * Builds the input bar from the attachments, the text box, the toolbar and the sheet for adding
 * files, inside a layout that also places the reference menu. The host owns the draft, so typed
 * text goes out through callbacks and returns as a prop, while the attachments are kept in the
 * store under the draft's key. A send closes the menu and passes the attachments to the host's
 * onSend; the text isn't passed, because the host has it already. The send button's state is
 * worked out on each render from the props and from whether there is a message.
 */
import { type ReactNode, useState } from "react";
import { StyleSheet, Text, TextInput, type TextInputKeyPressEvent, View } from "react-native";
import type { CatalogDomain } from "@/domain/catalog/kinds";
import { AttachmentList } from "@/ui/chat/attachments/list";
import { AttachmentPicker } from "@/ui/chat/attachments/picker";
import {
  type SendWithAttachments,
  useComposerAttachments,
} from "@/ui/chat/attachments/use-composer-attachments";
import { IconButton } from "@/ui/kit/controls/icon-button";
import { growingField } from "@/ui/kit/forms/growing-field";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { AgentTeamModeSelector } from "@/ui/teams/mode/selector";
import { useComposerTeamMembers } from "@/ui/teams/mode/use-members";
import { radii, shadows, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import { useReadingTypography } from "@/ui/theme/use-reading-typography";
import { ConversationComposerLayout } from "./layout";
import { composerPlaceholder } from "./placeholder";
import type { ComposerResources } from "./references/resources";
import { COMPOSER_MAX_LENGTH } from "./references/rules";
import { useComposerReferences } from "./references/use-references";
import { SendButton, type SendButtonState } from "./send-button";
import { ComposerToolbar, type RunChoices } from "./toolbar";

const TOO_LONG = "消息最多 4,000 字符，多出的部分放不进来；长文请存成文件再添加。";

interface ConversationComposerProps {
  /** The page is the one in view. */
  readonly active: boolean;
  /** Set in a library's chat, which has no references. */
  readonly libraryDomain: CatalogDomain | undefined;
  /** Names the draft, which has the text and the files. */
  readonly draftKey: string;
  readonly draft: string;
  readonly hasModel: boolean;
  /** Nothing can be sent or typed now. */
  readonly isBusy: boolean;
  /**
   * Turns the send button into a stop button, whatever the model, the draft and the other flags
   * say.
   */
  readonly isRunning: boolean;
  /**
   * Matters only while isBusy is set as well: a message that is ready then shows as waiting
   * instead of unavailable.
   */
  readonly switchingWorkspace: boolean;
  /**
   * Spread into the toolbar. Its controlsDisabled also blocks the attachments and the team mode
   * here.
   */
  readonly choices: RunChoices;
  readonly resources: ComposerResources;
  /** Shown above the text box: what a new conversation is about. */
  readonly contextSelector: ReactNode;
  /** An agent's pending question, shown in the composer's place. */
  readonly questionPanel: ReactNode;
  /**
   * The text box shows the draft prop, so the host must store the text it receives here and pass
   * it back, or the typing is undone.
   */
  readonly onChangeDraft: (text: string) => void;
  /**
   * Gets the attachments that were taken out of the composer. Resolving to false, or rejecting,
   * puts them back in front of those added meanwhile.
   */
  readonly onSend: SendWithAttachments;
  readonly onStop: () => void;
  readonly onRetryResources: () => void;
  readonly onHeightChange: (height: number) => void;
}

/** The input bar of a conversation. Its host owns the draft, the run's choices and the sending. */
export function ConversationComposer(props: ConversationComposerProps) {
  const { active, draft, hasModel, isBusy, resources, onChangeDraft, onSend } = props;
  const { colors } = useTheme();
  const styles = useStyles();
  const reading = useReadingTypography().composer;
  const { showWarning } = useAppToast();
  const teamMembers = useComposerTeamMembers(active && !props.libraryDomain);
  // Only undefined turns team mentions off. An empty list still counts as a team, so the
  // placeholder offers # and the menu has its own text for a team without members.
  const teamMentions = teamMembers !== undefined;
  const { inputRef, match, close, select, onFocus, onBlur, onChangeText, onSelectionChange } =
    useComposerReferences({
      draft,
      enabled: active && !isBusy && !props.libraryDomain,
      teamMentions,
      onChangeDraft,
      // An insertion that would pass the limit is refused as a whole, not cut, so the user has to
      // be told why nothing was inserted.
      onLimit: () => showWarning("插入后超过 4,000 字符，请缩短消息后重试。"),
    });

  const attachments = useComposerAttachments(active, props.draftKey);
  const { items, picking } = attachments;
  // Reading files blocks both the add button and the removal of listed attachments until the pick
  // has ended.
  const attachmentsDisabled = props.choices.controlsDisabled || picking;
  const [attachmentSheetOpen, setAttachmentSheetOpen] = useState(false);
  // A file alone is enough, and blank text is not: "  " with one file counts as a message, "  "
  // without files doesn't. During a pick the answer is no, which agrees with the attachments' own
  // send, since that returns at once while picking.
  const hasMessage = !picking && (draft.trim() !== "" || items.length > 0);

  const changeText = (text: string) => {
    onChangeText(text);
    // The field has cut off the rest of what was pasted.
    if (text.length >= COMPOSER_MAX_LENGTH) showWarning(TOO_LONG);
  };

  const send = () => {
    close();
    // The promise can be dropped, because the hook catches a failing onSend, shows its error and
    // restores the attachments. It also ignores a second call while the first is under way.
    void attachments.send(onSend);
  };

  return (
    <ConversationComposerLayout
      referenceMenu={
        match && {
          match,
          resources,
          teamMembers,
          onClose: close,
          onRetry: props.onRetryResources,
          onSelect: select,
        }
      }
      accessory={props.questionPanel}
      onHeightChange={props.onHeightChange}
    >
      <View style={styles.bar}>
        {props.contextSelector}
        <View style={styles.card}>
          <AttachmentList
            items={items}
            disabled={attachmentsDisabled}
            style={styles.attachments}
            onRemove={attachments.remove}
          />
          <View aria-live="polite">
            {picking && <Text style={styles.picking}>正在读取附件…</Text>}
          </View>
          <TextInput
            ref={inputRef}
            multiline
            disableFullscreenUI
            aria-label="智能体消息"
            accessibilityState={{ disabled: isBusy, expanded: match !== null }}
            editable={!isBusy}
            maxLength={COMPOSER_MAX_LENGTH}
            placeholder={composerPlaceholder(hasModel, props.libraryDomain, teamMentions)}
            placeholderTextColor={colors.faint}
            selectionColor={colors.primary}
            textAlignVertical="top"
            value={draft}
            onChangeText={changeText}
            onSelectionChange={({ nativeEvent }) => onSelectionChange(nativeEvent.selection)}
            onFocus={onFocus}
            onBlur={onBlur}
            onKeyPress={(event) => isEscape(event) && close()}
            style={[styles.input, reading, growingField]}
          />
          <ComposerToolbar
            {...props.choices}
            isRunning={props.isRunning}
            attachButton={
              <IconButton
                icon="plus"
                accessibilityLabel={picking ? "正在添加文件" : "添加文件"}
                disabled={attachmentsDisabled}
                onPress={() => {
                  // The reference menu belongs to the text being typed, so it is closed before the
                  // sheet takes over.
                  close();
                  setAttachmentSheetOpen(true);
                }}
              />
            }
            modeSelector={
              !props.libraryDomain && (
                <AgentTeamModeSelector disabled={props.choices.controlsDisabled} />
              )
            }
            sendButton={
              <SendButton
                state={sendButtonState(props, hasMessage)}
                covered={Boolean(props.questionPanel)}
                onSend={send}
                onStop={props.onStop}
              />
            }
          />
        </View>
      </View>
      {attachmentSheetOpen && (
        <AttachmentPicker
          onPick={(kind) => {
            // The sheet goes away first and the pick runs on without it; from then on the text
            // above the field shows the progress. Failures are reported inside pick, so its
            // promise isn't awaited.
            setAttachmentSheetOpen(false);
            void attachments.pick(kind);
          }}
          onClose={() => setAttachmentSheetOpen(false)}
        />
      )}
    </ConversationComposerLayout>
  );
}

/**
 * The order of the tests decides. A running conversation can be stopped even with an empty draft
 * or no model, so that comes first. A missing model or message comes before isBusy, so an empty
 * draft during a workspace switch gives "unavailable", while a draft of "hi" with a model gives
 * "waiting" and becomes "ready" once isBusy ends.
 */
function sendButtonState(props: ConversationComposerProps, hasMessage: boolean): SendButtonState {
  if (props.isRunning) return "stop";
  if (!props.hasModel || !hasMessage) return "unavailable";
  if (!props.isBusy) return "ready";
  return props.switchingWorkspace ? "waiting" : "unavailable";
}

/** During a composition, Escape belongs to the input method. */
function isEscape({ nativeEvent }: TextInputKeyPressEvent): boolean {
  // The key event's type has no isComposing, which a browser's event does have, hence the check
  // with "in". Where it is absent, Escape always counts.
  return nativeEvent.key === "Escape" && !("isComposing" in nativeEvent && nativeEvent.isComposing);
}

/**
 * The text box grows with its lines from 53 to 150 and scrolls inside itself beyond that, so a
 * long draft can't push the bar up over the page.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    bar: { paddingHorizontal: spacing.md, paddingTop: spacing.xxs, paddingBottom: spacing.sm },
    card: {
      ...shadows.composer,
      borderWidth: 1,
      borderColor: colors.border,
      borderRadius: radii.composer,
      backgroundColor: colors.surface,
    },
    attachments: { marginHorizontal: spacing.sm, marginTop: spacing.sm },
    picking: {
      ...typography.caption,
      paddingHorizontal: spacing.lg,
      paddingTop: spacing.sm,
      color: colors.muted,
    },
    input: {
      minHeight: 53,
      maxHeight: 150,
      paddingHorizontal: spacing.lg,
      paddingTop: spacing.md,
      paddingBottom: spacing.xxs,
      color: colors.ink,
      outlineWidth: 0, // the caret shows the focus
      outlineStyle: "solid", // the browser's default outline ignores the width
    },
  }),
);
