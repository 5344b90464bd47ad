/*
 * Connects a conversation's web search switch with the settings of the app. One hook wraps the
 * saving of a choice so that a failure is reported; the other works out from the remembered choice
 * whether search is in effect, and loads the settings if need be.
 */
import { useEffect, useState } from "react";
import type { Outcome } from "@/application/outcome";
import { effectiveWebSearchSwitch } from "@/application/web-search/state";
import { useAppStore } from "@/ui/app-store";
import { useSucceeded } from "./use-succeeded";

/** A conversation's switch, as its screen hands it to the composer. */
export interface SessionWebSearch {
  /**
   * The conversation's own choice, which may be on while search is unusable; `active` below takes
   * both into account.
   */
  readonly remembered: boolean;
  readonly onChange: (enabled: boolean) => void;
  readonly onOpenSettings?: (() => void) | undefined;
}

export function useSessionWebSearch(
  remembered: boolean,
  select: (enabled: boolean) => Promise<Outcome>,
  onOpenSettings?: () => void,
): SessionWebSearch {
  const succeeded = useSucceeded();
  return {
    remembered,
    // The result of `succeeded` is not needed here; it is called for the error message.
    onChange: (enabled) => void select(enabled).then(succeeded),
    onOpenSettings,
  };
}

/** Loads the settings when they are `needed` and the load at start-up has not brought them. */
export function useWebSearchRunOption(remembered: boolean, needed: boolean) {
  const usable = useAppStore((app) => app.webSearchUsable);
  const loaded = useAppStore((app) => app.webSearchSettings !== null);
  const load = useAppStore((app) => app.webSearchActions.load);
  const [loadFailed, setLoadFailed] = useState(false);
  useEffect(() => {
    if (!needed || loaded) return;
    // Keeps a load that ends after an unmount or a change of dependencies from setting state.
    let isCurrent = true;
    void load().then(({ status }) => isCurrent && status === "failed" && setLoadFailed(true));
    return () => {
      isCurrent = false;
    };
  }, [needed, loaded, load]);
  return {
    usable,
    active: effectiveWebSearchSwitch(remembered, usable),
    settled: loaded || loadFailed,
  };
}
