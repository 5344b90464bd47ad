import type { ReactNode } from "react";
import { useSpaceBarPresses } from "./controls/space-bar-presses";
import { ConfirmProvider } from "./modals/confirm-dialog";
import { AppToastProvider } from "./toasts/app-toast";

/** The kit's providers; mounted once, around all screens and inside the theme. */
export function KitProvider({ children }: { readonly children: ReactNode }) {
  useSpaceBarPresses();
  return (
    <AppToastProvider>
      <ConfirmProvider>{children}</ConfirmProvider>
    </AppToastProvider>
  );
}
