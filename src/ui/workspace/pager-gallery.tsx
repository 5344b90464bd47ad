import { useState } from "react";
import { StyleSheet, TextInput, View } from "react-native";
import { WorkspaceHeader } from "./header";
import { WORKSPACE_MODES, type WorkspaceMode } from "./modes";
import { WorkspacePager } from "./pager";

/** A page for developers: both pages of the workspace, as long as there is no chat to show. */
export function PagerGallery() {
  const [mode, setMode] = useState<WorkspaceMode>("chat");
  return (
    <View style={styles.screen}>
      <WorkspaceHeader
        modes={WORKSPACE_MODES}
        mode={mode}
        drawerOpen={false}
        onChangeMode={setMode}
        onOpenDrawer={() => {}}
      />
      <WorkspacePager
        mode={mode}
        onChangeMode={setMode}
        chat={<TextInput multiline aria-label="聊天页" style={styles.page} />}
        writing={<TextInput multiline aria-label="写作页" style={styles.page} />}
      />
    </View>
  );
}

const styles = StyleSheet.create({ screen: { flex: 1 }, page: { flex: 1 } });
