import { useState } from "react";
import { Keyboard, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { EditorScreen } from "@/ui/editor/screen";
import { KeyboardAvoidingContainer } from "@/ui/kit/keyboard/avoiding-container";
import { InertView } from "@/ui/kit/modals/inert-view";
import { useTheme } from "@/ui/theme/provider";
import { WorkspaceDrawer } from "@/ui/workspace/drawer/drawer";
import { WorkspaceHeader } from "@/ui/workspace/header";
import { useWorkspaceDrawerNavigation } from "@/ui/workspace/use-workspace-drawer-navigation";

/** The main screen: the header, the editor and the navigation drawer. */
export function WorkspaceScreen() {
  const { colors } = useTheme();
  const insets = useSafeAreaInsets();
  const [drawerOpen, setDrawerOpen] = useState(false);
  const closeDrawer = () => setDrawerOpen(false);
  const navigation = useWorkspaceDrawerNavigation(closeDrawer);

  const safeArea = {
    paddingTop: insets.top,
    paddingRight: insets.right,
    paddingBottom: insets.bottom,
    paddingLeft: insets.left,
  };
  return (
    <View style={[styles.screen, { backgroundColor: colors.canvas }]}>
      <InertView inert={drawerOpen} style={[styles.screen, safeArea]}>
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
