import { type ReactNode, useRef, useState } from "react";
import { FlatList, StyleSheet, Text, View } from "react-native";
import { AppButton } from "@/ui/kit/controls/app-button";
import { KeyboardAvoidingContainer } from "@/ui/kit/keyboard/avoiding-container";
import { settingsPage } from "@/ui/settings/page";
import { SettingsScreen, useGoBack } from "@/ui/settings/screen";
import { useCreationDefaultsStyles } from "./styles";
import { UnsavedDefaultsDialog } from "./unsaved-defaults-dialog";
import { type Leave, useLeaveGuard } from "./use-leave-guard";
import { useListsInside } from "./use-lists-inside";
import type { TemplateDraft } from "./use-template-draft";

type CreationDefaultsShellProps = Pick<
  TemplateDraft<unknown>,
  "dirty" | "pending" | "save" | "reset"
> & { readonly title: string; readonly children: ReactNode };

/** The page around a template: saving, the built-in state, and no way out that loses a change. */
export function CreationDefaultsShell({
  title,
  children,
  dirty,
  pending,
  save,
  reset,
}: CreationDefaultsShellProps) {
  const styles = useCreationDefaultsStyles();
  const [savedBy, setSavedBy] = useState<"top" | "bottom" | null>(null);
  const [heldLeave, setHeldLeave] = useState<Leave | null>(null);
  const letGo = useLeaveGuard(dirty || pending, useGoBack("/settings"), (leave) => {
    if (!pending) setHeldLeave(() => leave);
  });

  const saveBy = async (button: "top" | "bottom") => {
    setSavedBy(button);
    await save();
    setSavedBy(null);
  };
  const saveAndLeave = async (leave: Leave) => {
    setHeldLeave(null);
    if (await save()) letGo(leave);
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
      {heldLeave && (
        <UnsavedDefaultsDialog
          onSave={() => void saveAndLeave(heldLeave)}
          onDiscard={() => {
            setHeldLeave(null);
            letGo(heldLeave);
          }}
          onStay={() => setHeldLeave(null)}
        />
      )}
    </SettingsScreen>
  );
}

/** A list without rows: long lists in its head draw only what is near the view, as in no other. */
function ScrollableEditor({ children }: { readonly children: ReactNode }) {
  const list = useRef<FlatList>(null);
  useListsInside(list);
  return (
    <FlatList
      ref={list}
      data={[]}
      renderItem={null}
      ListHeaderComponent={<View style={settingsPage.content}>{children}</View>}
      keyboardShouldPersistTaps="handled"
      keyboardDismissMode="on-drag"
    />
  );
}

const layout = StyleSheet.create({ fill: { flex: 1 } });
