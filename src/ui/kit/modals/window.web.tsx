import {
  type KeyboardEvent,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { createPortal } from "react-dom";
import { layerHistory } from "@/ui/kit/modals/layer-history.web";
import { AppToastOverlay } from "@/ui/kit/toasts/app-toast";
import type { ModalWindowProps } from "./window";

/**
 * A native `<dialog>`, which covers the page, traps the focus and restores it.
 *
 * The content mounts after it opens, since a field can't take the focus before.
 */
export function ModalWindow({
  children,
  label,
  animation = "fade",
  ready = true,
  onClose,
}: ModalWindowProps) {
  const ref = useRef<HTMLDialogElement>(null);
  const [open, setOpen] = useState(false);
  const requestClose = useEffectEvent(onClose);
  const fades = animation !== "none";

  useLayoutEffect(() => {
    const dialog = ref.current;
    if (dialog === null) return;
    dialog.showModal();
    setOpen(true);
    const leaveHistory = layerHistory.enter(() => requestClose());
    return () => {
      leaveHistory();
      dialog.close();
    };
  }, []);

  useEffect(() => {
    if (open && ready && ref.current) focusFirstControl(ref.current);
  }, [open, ready]);

  const onKeyDown = (event: KeyboardEvent<HTMLDialogElement>) => {
    event.stopPropagation(); // the windows below are parents of this one
    if (event.defaultPrevented || event.nativeEvent.isComposing) return;
    if (event.key === "Escape") {
      event.preventDefault();
      onClose();
    } else if (moveAmongOptions(event.currentTarget, event.key)) {
      event.preventDefault();
    }
  };

  return createPortal(
    <dialog
      ref={ref}
      aria-label={label}
      className={fades ? "modal-window fades" : "modal-window"}
      onKeyDown={onKeyDown}
      onClick={(event) => event.stopPropagation()}
      onCancel={(event) => {
        event.preventDefault();
        event.stopPropagation(); // or the window below is closed as well
        onClose();
      }}
      onClose={({ currentTarget: dialog }) => {
        if (!dialog.isConnected || dialog.open) return;
        dialog.showModal(); // the browser forced it closed, but only the owner may close it
        onClose();
      }}
    >
      <style href="modal-window" precedence="default">
        {STYLE}
      </style>
      {open && children}
      {open && <AppToastOverlay />}
    </dialog>,
    document.body,
  );
}

const STYLE = `
  .modal-window {
    position: fixed; inset: 0; box-sizing: border-box;
    width: 100%; height: 100%; max-width: none; max-height: none;
    margin: 0; padding: 0; border: 0; outline: 0; overflow: hidden;
    background: none; color: inherit;
  }
  .modal-window[open] { display: flex; flex-direction: column; }
  .modal-window::backdrop { background: none; }
  @media (prefers-reduced-motion: no-preference) {
    .modal-window.fades { animation: modal-window 120ms ease-out; }
  }
  @keyframes modal-window { from { opacity: 0; } }
`;

function focusFirstControl(dialog: HTMLDialogElement): void {
  if (document.activeElement !== dialog && dialog.contains(document.activeElement)) return;
  const chosen = dialog.querySelector<HTMLElement>('[role="radio"][aria-checked="true"]');
  const first = dialog.querySelector<HTMLElement>('[tabindex="0"], input, textarea');
  (chosen ?? first)?.focus();
}

/** Arrow keys walk through the options of a list or the items of a menu. */
function moveAmongOptions(dialog: HTMLDialogElement, key: string): boolean {
  const options = [
    ...dialog.querySelectorAll<HTMLElement>(':is([role="radio"], [role="menuitem"])[tabindex="0"]'),
  ];
  const current = options.findIndex((option) => option.matches(":focus"));
  const next = { ArrowDown: current + 1, ArrowUp: current - 1, Home: 0, End: -1 }[key];
  if (current === -1 || next === undefined) return false;
  options.at(next % options.length)?.focus();
  return true;
}
