/*
 * Edits a member's system prompt in a box of the form or in a full-screen window, with one button
 * to expand and one to collapse. Just one of the two inputs is mounted at a time. The text lives
 * with the parent and both inputs read it from there, so nothing typed is lost in the switch; the
 * expanded flag is the only local state.
 */
import { useState } from "react";
import { Keyboard, StyleSheet, View } from "react-native";
import { SHORT_AGENT_SUBAGENT_SYSTEM_PROMPT_MAX_LENGTH } from "@/domain/teams/members";
import { AppButton } from "@/ui/kit/controls/app-button";
import { ScreenHeader } from "@/ui/kit/controls/screen-header";
import { FormTextInput } from "@/ui/kit/forms/text-input";
import { FullScreenWindow } from "@/ui/kit/modals/full-screen-window";
import { TeamHeading } from "@/ui/teams/settings/heading";
import { useTeamStyles } from "@/ui/teams/settings/styles";
import { spacing } from "@/ui/theme/design-tokens";

const TITLE = "职责与工作方法";

interface MemberPromptFieldProps {
  readonly value: string;
  readonly disabled: boolean;
  readonly onChange: (systemPrompt: string) => void;
}

/** The member's system prompt, in a box of the form or over the whole screen. */
export function MemberPromptField({ value, disabled, onChange }: MemberPromptFieldProps) {
  const styles = useTeamStyles();
  const [expanded, setExpanded] = useState(false);
  const toggle = { compact: true, tone: "ghost", expanded } as const;
  // Shared by both inputs, so that the length limit, the lock while disabled and the change
  // handler can't differ between the box and the full screen.
  const input = {
    multiline: true,
    "aria-label": "成员系统提示词",
    placeholder: "成员职责和工作方法",
    value,
    maxLength: SHORT_AGENT_SUBAGENT_SYSTEM_PROMPT_MAX_LENGTH,
    editable: !disabled,
    onChangeText: onChange,
  };

  function collapse(): void {
    // The keyboard goes first, while the full-screen input that may hold the focus is still
    // mounted; the next step removes it. The window's own close and the collapse button both come
    // through here.
    Keyboard.dismiss();
    setExpanded(false);
  }

  return (
    <View style={styles.field}>
      <TeamHeading title={TITLE}>
        <AppButton
          {...toggle}
          label="展开"
          accessibilityLabel={`展开${TITLE}`}
          onPress={() => setExpanded(true)}
        />
      </TeamHeading>
      {expanded ? (
        <FullScreenWindow title={TITLE} onClose={collapse}>
          <ScreenHeader
            title={TITLE}
            action={
              <AppButton
                {...toggle}
                label="收起"
                accessibilityLabel={`收起${TITLE}`}
                onPress={collapse}
              />
            }
          />
          <FormTextInput
            {...input}
            autoFocus={!disabled}
            frameStyle={fullScreen.frame}
            style={fullScreen.input}
          />
        </FullScreenWindow>
      ) : (
        <FormTextInput {...input} style={styles.promptInput} />
      )}
    </View>
  );
}

/**
 * Growing the frame and the input gives the text the height left under the header. On Android a
 * tall multiline input would centre its text vertically without textAlignVertical.
 */
const fullScreen = StyleSheet.create({
  frame: { flex: 1, margin: spacing.md },
  input: { flex: 1, textAlignVertical: "top" },
});
