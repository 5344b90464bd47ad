// A login often turns out to have expired only when a form is submitted. The sign-in form then
// replaces that form, so what was typed is kept here until the same user is back.
import { createContext, type ReactNode, useContext, useEffect, useState } from "react";
import { signedInUserId } from "@/domain/community/account";
import { currentState, useAppStore } from "@/ui/app-store";

type KeptValues = Map<string, unknown>;

const KeptContext = createContext<KeptValues | null>(null);

/** Holds the values of the last signed-in user, for as long as the page is open. */
export function KeptStateProvider({ children }: { readonly children: ReactNode }) {
  const userId = useAppStore((app) => signedInUserId(app.marketplaceSession));
  const [kept, setKept] = useState(() => ({ userId, values: new Map<string, unknown>() }));
  if (userId !== undefined && userId !== kept.userId) setKept({ userId, values: new Map() });
  return <KeptContext value={kept.values}>{children}</KeptContext>;
}

/**
 * Like `useState`, but the value comes back after the component was unmounted by a lost login.
 * `key` is unique on the page, and constant while the component is mounted.
 */
export function useKeptState<Value>(key: string, initial: () => Value) {
  const values = useKeptValues();
  // Only this hook stores under the key, so the value has its type.
  const state = useState(() => (values.has(key) ? (values.get(key) as Value) : initial()));
  const [value] = state;
  useEffect(() => {
    values.set(key, value);
    return () => {
      if (currentState().marketplaceSession?.authenticated) values.delete(key);
    };
  }, [values, key, value]);
  return state;
}

/** For a sign-out that the author asked for. */
export function useForgetKeptState(): () => void {
  const values = useKeptValues();
  return () => values.clear();
}

function useKeptValues(): KeptValues {
  const values = useContext(KeptContext);
  if (values === null) throw new Error("Kept state must be used within KeptStateProvider.");
  return values;
}
