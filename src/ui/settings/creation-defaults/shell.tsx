/*
 * Frames a template editor with save and reset buttons, a saved or unsaved status, and a dialog
 * for attempts to leave. The draft's owner passes in its state and actions, and the shell decides
 * when to call them. An attempt to leave is caught by the guard, kept in state while the dialog is
 * open, and then carried out or dropped depending on the answer.
 */
import { type ReactNode, useRef, useState } from "react";
import { FlatList, StyleSheet, Text, View } from "react-native";
import { AppButton } from "@/ui/kit/controls/app-button";
import { KeyboardAvoidingContainer } from "@/ui/kit/keyboard/avoiding-container";
import { FORM_SCROLL_PROPS } from "@/ui/kit/keyboard/form-scroll-props";
import { settingsPage } from "@/ui/settings/page";
import { SettingsScreen, useGoBack } from "@/ui/settings/screen";
import { useCreationDefaultsStyles } from "./styles";
import { UnsavedDefaultsDialog } from "./unsaved-defaults-dialog";
import { type Leave, useLeaveGuard } from "./use-leave-guard";
import { useNestedListFix } from "./use-nested-list-fix";
import type { TemplateDraft } from "./use-template-draft";

/**
 * The draft itself is left out, so the shell doesn't depend on the kind of template and `unknown`
 * is enough.
 */
type CreationDefaultsShellProps = Pick<
  TemplateDraft<unknown>,
  "dirty" | "pending" | "save" | "reset"
> & { readonly title: string; readonly children: ReactNode };

/** The page around a template editor: save, reset, and a guard against leaving unsaved changes. */
export function CreationDefaultsShell({
  title,
  children,
  dirty,
  pending,
  save,
  reset,
}: CreationDefaultsShellProps) {
  const styles = useCreationDefaultsStyles();
  // Both buttons run the same save, so this remembers which was pressed and gives the loading
  // state to that one. A save from the dialog leaves it null, and then neither button shows it.
  const [savedBy, setSavedBy] = useState<"top" | "bottom" | null>(null);
  const [blockedLeave, setBlockedLeave] = useState<Leave | null>(null);
  // The guard also covers `pending`, so the page can't be left halfway through a save even if the
  // draft no longer differs from the saved template.
  const allowLeave = useLeaveGuard(dirty || pending, useGoBack("/settings"), (leave) => {
    // During a save the attempt is dropped without a dialog. Otherwise it is wrapped in a
    // function, because React would take a bare function as a state updater and call it, leaving
    // the page at once.
    if (!pending) setBlockedLeave(() => leave);
  });

  const saveBy = async (button: "top" | "bottom") => {
    setSavedBy(button);
    await save();
    setSavedBy(null);
  };
  // The dialog closes before the save starts. If the draft is invalid or can't be stored, `save`
  // gives false, the attempt is forgotten and the user stays with the draft intact.
  const saveAndLeave = async (leave: Leave) => {
    setBlockedLeave(null);
    if (await save()) allowLeave(leave);
  };
  const saveButton = (button: "top" | "bottom", label: string) => (
    <AppButton
      label={label}
      disabled={!dirty}
      busy={pending}
      loading={pending && savedBy === button}
      onPress={() => void saveBy(button)}
    />
  );

  return (
    <SettingsScreen title={title} busy={pending}>
      <KeyboardAvoidingContainer style={layout.fill}>
        <ScrollableEditor>
          <Text style={styles.note}>
            仅影响以后新建的作品。初始化后，每部作品独立管理自己的结构，作品内的修改不会改变这里的默认值。
          </Text>
          <View style={styles.saving}>
            {saveButton("top", "保存")}
            <AppButton label="恢复默认" tone="secondary" busy={pending} onPress={reset} />
            <Text aria-live="polite" style={[styles.status, dirty && styles.statusDirty]}>
              {dirty ? "未保存" : "已保存"}
            </Text>
          </View>
          {children}
          {saveButton("bottom", "保存默认结构")}
        </ScrollableEditor>
      </KeyboardAvoidingContainer>
      {blockedLeave && (
        <UnsavedDefaultsDialog
          onSave={() => void saveAndLeave(blockedLeave)}
          onDiscard={() => {
            setBlockedLeave(null);
            // The draft is still dirty at this point, so calling the leave function directly would
            // be blocked again. `allowLeave` turns the guard off first.
            allowLeave(blockedLeave);
          }}
          onStay={() => setBlockedLeave(null)}
        />
      )}
    </SettingsScreen>
  );
}

/** An empty FlatList as the scroll view, since nested lists virtualize only inside another list. */
function ScrollableEditor({ children }: { readonly children: ReactNode }) {
  // Shared with the hook below, which adjusts the scroll element in a browser once the list has
  // mounted.
  const list = useRef<FlatList>(null);
  useNestedListFix(list);
  return (
    <FlatList
      ref={list}
      data={[]}
      renderItem={null}
      ListHeaderComponent={<View style={settingsPage.content}>{children}</View>}
      {...FORM_SCROLL_PROPS}
    />
  );
}

const layout = StyleSheet.create({ fill: { flex: 1 } });
