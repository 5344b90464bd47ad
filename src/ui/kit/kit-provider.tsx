import type { ReactNode } from "react";
import { AppToastProvider } from "./app-toast";
import { ConfirmProvider } from "./confirm-dialog";
import { useSpaceBarPresses } from "./space-bar-presses";

/** What the controls need once, around all screens and inside the theme. */
export function KitProvider({ children }: { readonly children: ReactNode }) {
  useSpaceBarPresses();
  return (
    <AppToastProvider>
      <ConfirmProvider>{children}</ConfirmProvider>
    </AppToastProvider>
  );
}
