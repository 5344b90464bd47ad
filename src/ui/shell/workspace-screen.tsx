import { useState } from "react";
import { Keyboard, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { EditorScreen } from "@/ui/editor/editor-screen";
import { InertView } from "@/ui/kit/inert-view";
import { KeyboardAvoidingContainer } from "@/ui/kit/keyboard-avoiding-container";
import { useTheme } from "@/ui/theme/theme-provider";
import { WorkspaceDrawer } from "@/ui/workspace/drawer/workspace-drawer";
import { useWorkspaceDrawerNavigation } from "@/ui/workspace/use-workspace-drawer-navigation";
import { WorkspaceHeader } from "@/ui/workspace/workspace-header";

/** Where the author spends the days: the open text, with the drawer one tap away. */
export function WorkspaceScreen() {
  const { colors } = useTheme();
  const insets = useSafeAreaInsets();
  const [drawerOpen, setDrawerOpen] = useState(false);
  const closeDrawer = () => setDrawerOpen(false);
  const navigation = useWorkspaceDrawerNavigation(closeDrawer);

  const room = {
    paddingTop: insets.top,
    paddingRight: insets.right,
    paddingBottom: insets.bottom,
    paddingLeft: insets.left,
  };
  return (
    <View style={[styles.screen, { backgroundColor: colors.canvas }]}>
      <InertView inert={drawerOpen} style={[styles.screen, room]}>
        <KeyboardAvoidingContainer style={styles.screen}>
          <WorkspaceHeader
            modes={["writing"]}
            mode="writing"
            drawerOpen={drawerOpen}
            onChangeMode={closeDrawer}
            onOpenDrawer={() => {
              Keyboard.dismiss();
              setDrawerOpen(true);
            }}
          />
          <EditorScreen active />
        </KeyboardAvoidingContainer>
      </InertView>
      <WorkspaceDrawer
        visible={drawerOpen}
        interactive={navigation.isFocused && !navigation.navigating}
        onClose={closeDrawer}
        onOpenSettings={() => navigation.open("/settings")}
      />
    </View>
  );
}

const styles = StyleSheet.create({ screen: { flex: 1 } });
