import type { ReactNode } from "react";
import { ActivityIndicator, StyleSheet, Text, View } from "react-native";
import { isChangeInProgress } from "@/application/busy-flags";
import { useAppStore } from "@/ui/app-store";
import { IconButton } from "@/ui/kit/controls/icon-button";
import { ModalLayer } from "@/ui/kit/modals/layer";
import { useLasting } from "@/ui/kit/use-lasting";
import { useTheme } from "@/ui/theme/provider";
import { useStructureStyles } from "./styles";

interface StructureDialogProps {
  readonly children: ReactNode;
  /** Says what kind of work this is, above its title. */
  readonly eyebrow: string;
  readonly projectTitle: string;
  /** Spoken for everything beside the panel. */
  readonly closeLabel: string;
  readonly onClose: () => void;
}

/** The frame around the structure of a work. It can't be left while a change is being saved. */
export function StructureDialog({
  children,
  eyebrow,
  projectTitle,
  closeLabel,
  onClose,
}: StructureDialogProps) {
  const { colors } = useTheme();
  const styles = useStructureStyles();
  const busy = useAppStore(isChangeInProgress);
  const looksBusy = useLasting(busy); // in a long novel, a moved row is a while in coming
  const title = `${projectTitle} · 结构管理`;
  const close = () => {
    if (!busy) onClose();
  };
  return (
    <ModalLayer label={title} closeLabel={closeLabel} onClose={close}>
      <View style={[styles.panel, layout.panel]}>
        <View style={styles.header}>
          <View style={styles.headerCopy}>
            <Text style={styles.eyebrow}>{eyebrow}</Text>
            <Text role="heading" numberOfLines={1} style={styles.title}>
              {title}
            </Text>
          </View>
          {looksBusy && <ActivityIndicator aria-label="保存中" color={colors.muted} />}
          <IconButton
            compact
            icon="close"
            accessibilityLabel="关闭结构管理"
            disabled={busy}
            onPress={close}
          />
        </View>
        {children}
      </View>
    </ModalLayer>
  );
}

const layout = StyleSheet.create({
  // One height for all content, so that a tab stays under the finger that pressed it.
  panel: { height: "90%", maxHeight: 720 },
});
