import type { ReactNode } from "react";
import { IconButton } from "@/ui/kit/controls/icon-button";
import { ScreenHeader } from "@/ui/kit/controls/screen-header";
import { FullScreenWindow } from "@/ui/kit/modals/full-screen-window";
import { ScrollPage } from "./page";

interface PanelProps {
  readonly title: string;
  readonly backLabel?: string;
  /** While true, the panel can't be left. */
  readonly busy?: boolean;
  readonly onClose: () => void;
  readonly children: ReactNode;
}

/** A full-screen sub-page, open while it is mounted. */
export function MarketplacePanel({ children, ...frame }: PanelProps) {
  return (
    <PanelFrame {...frame}>
      <ScrollPage>{children}</ScrollPage>
    </PanelFrame>
  );
}

/** For content that brings its own scrolling list. */
export function PanelFrame({
  title,
  backLabel = "返回技能广场",
  busy = false,
  onClose,
  children,
}: PanelProps) {
  const close = () => {
    if (!busy) onClose();
  };
  return (
    <FullScreenWindow title={title} onClose={close}>
      <ScreenHeader
        title={title}
        leading={
          <IconButton
            icon="chevron-left"
            accessibilityLabel={backLabel}
            disabled={busy}
            onPress={close}
          />
        }
      />
      {children}
    </FullScreenWindow>
  );
}
