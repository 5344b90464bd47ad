/*
 * Asks for confirmation inside a marketplace panel and offers a confirm and a cancel button. It
 * does not close itself after `onConfirm`: the caller does that, and can leave it open when the
 * deletion fails. While `pending`, cancelling is disabled too.
 */
import type { ReactNode } from "react";
import { MarketplacePanel } from "@/ui/community/panel";
import { AppButton } from "@/ui/kit/controls/app-button";

interface DeletePanelProps {
  readonly title: string;
  readonly backLabel?: string;
  readonly confirmLabel: string;
  readonly pending: boolean;
  readonly onConfirm: () => void;
  readonly onClose: () => void;
  readonly children: ReactNode;
}

/** Asks before an own publication is deleted. */
export function DeletePanel({
  confirmLabel,
  pending,
  onConfirm,
  children,
  ...panel
}: DeletePanelProps) {
  return (
    <MarketplacePanel {...panel} busy={pending}>
      {children}
      <AppButton label={confirmLabel} tone="danger" loading={pending} onPress={onConfirm} />
      <AppButton label="取消" tone="secondary" disabled={pending} onPress={panel.onClose} />
    </MarketplacePanel>
  );
}
