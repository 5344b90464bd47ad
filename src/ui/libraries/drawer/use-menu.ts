/*
 * Opens the manage menu for a row once that row's text is the one open in the store. `open` checks
 * its guards, awaits the opening if one is needed, and then sets `target`, which holds the
 * selection and the anchor for the menu. Hiding the drawer clears the target and makes a pending
 * opening end silently.
 */
import { useEffect, useRef, useState } from "react";
import { Keyboard } from "react-native";
import { openLibrarySelection } from "@/application/libraries/state";
import { DONE, failureMessage } from "@/application/outcome";
import type { CatalogDomain } from "@/domain/catalog/kinds";
import { type LibrarySelection, sameLibrarySelection } from "@/domain/catalog/library/selection";
import type { CatalogTreeNode } from "@/domain/catalog/trees";
import { currentState } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import type { WorkspaceMenuAnchor } from "@/ui/workspace/projects/menu-position";
import { selectionOfNode } from "./tree-rules";

export interface LibraryManageTarget {
  readonly selection: LibrarySelection;
  readonly anchor: WorkspaceMenuAnchor;
}

export type OpenLibraryMenu = (
  domain: CatalogDomain,
  node: CatalogTreeNode,
  anchor: WorkspaceMenuAnchor,
) => Promise<void>;

/** A row's menu manages what the store holds open, so it opens that row's text first. */
export function useLibraryDrawerMenu(visible: boolean, busy: boolean) {
  const { showError } = useAppToast();
  const [target, setTarget] = useState<LibraryManageTarget | null>(null);
  const inFlight = useRef(false); // a second tap may come before the re-render
  // Goes up whenever the drawer is hidden or unmounted; an opening compares it with the value it
  // started with.
  const generation = useRef(0);
  // Cleared during render, so the menu doesn't come back when the drawer is shown again. The null
  // check keeps this from looping.
  if (!visible && target !== null) setTarget(null);
  useEffect(() => {
    if (!visible) return;
    return () => {
      generation.current += 1; // abandons an opening that is still in flight
    };
  }, [visible]);

  const open: OpenLibraryMenu = async (domain, node, anchor) => {
    const selection = selectionOfNode(domain, node);
    if (selection === null || !visible || busy || inFlight.current) return;
    const started = generation.current;
    inFlight.current = true;
    Keyboard.dismiss();
    // A function because it is asked twice: before, to skip a needless opening, and after the
    // wait, when something else may have been opened meanwhile.
    const isOpen = () => sameLibrarySelection(openLibrarySelection(currentState()), selection);
    const outcome = isOpen() ? DONE : await currentState().openLibrary(selection);
    // Reset before the generation check; otherwise an abandoned opening would block every later
    // one.
    inFlight.current = false;
    if (started !== generation.current) return;
    if (outcome.status === "done" && isOpen()) setTarget({ selection, anchor });
    else showError(failureMessage(outcome, "当前无法管理资料库，请稍后重试。"));
  };

  return { target, open, close: () => setTarget(null) };
}
