import type { ReactNode } from "react";
import { ActivityIndicator, StyleSheet, Text, View } from "react-native";
import { isChangeInProgress } from "@/application/busy-flags";
import { useAppStore } from "@/ui/app-store";
import { IconButton } from "@/ui/kit/controls/icon-button";
import { DoubleTapGuard } from "@/ui/kit/modals/double-tap-guard";
import { ModalLayer } from "@/ui/kit/modals/layer";
import { useAskToLeave } from "@/ui/kit/modals/use-ask-to-leave";
import { useDelayedFlag } from "@/ui/kit/use-delayed-flag";
import { useTheme } from "@/ui/theme/provider";
import { useStructureStyles } from "./styles";

interface StructureDialogProps {
  readonly children: ReactNode;
  /** The kind of work, shown above its title. */
  readonly eyebrow: string;
  readonly projectTitle: string;
  /** What the dialog manages. */
  readonly subject?: string;
  /** The accessibility label of the backdrop. */
  readonly closeLabel: string;
  /** For a save that doesn't pass the gate. */
  readonly saving?: boolean;
  readonly onClose: () => void;
}

/** The frame of a work's structure and bindings dialogs. It can't be closed while a change is being saved. */
export function StructureDialog({
  children,
  eyebrow,
  projectTitle,
  subject = "结构管理",
  closeLabel,
  saving = false,
  onClose,
}: StructureDialogProps) {
  const { colors } = useTheme();
  const styles = useStructureStyles();
  const busy = useAppStore(isChangeInProgress) || saving;
  const looksBusy = useDelayedFlag(busy); // saving takes noticeable time in a long novel
  const title = `${projectTitle} · ${subject}`;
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
          <CloseButton label={`关闭${subject}`} disabled={busy} onClose={close} />
        </View>
        {children}
        <DoubleTapGuard />
      </View>
    </ModalLayer>
  );
}

interface CloseButtonProps {
  readonly label: string;
  readonly disabled: boolean;
  readonly onClose: () => void;
}

/** A component, since only the layer's children know of its unsaved text. */
function CloseButton({ label, disabled, onClose }: CloseButtonProps) {
  const askToLeave = useAskToLeave();
  return (
    <IconButton
      compact
      icon="close"
      accessibilityLabel={label}
      disabled={disabled}
      onPress={() => askToLeave(onClose)}
    />
  );
}

const layout = StyleSheet.create({
  // A fixed height, so that the tabs don't move when the content changes.
  panel: { height: "90%", maxHeight: 720 },
});
