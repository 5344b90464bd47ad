// A form ends with its page when the author goes back, and leaves it when the login has expired or when
// the author looks whether a submission without an answer arrived. What was typed is kept here.
import { createContext, type ReactNode, useContext, useEffect, useState } from "react";
import { signedInUserId } from "@/domain/community/account";
import { useAppStore } from "@/ui/app-store";

type KeptValues = Map<string, unknown>;

interface KeptPage {
  readonly userId: string | undefined;
  readonly values: KeptValues;
}

/** By page, outside of them all: what the last signed-in user has entered since the app was started. */
const keptPages = new Map<string, KeptPage>();

const KeptContext = createContext<KeptValues | null>(null);

interface KeptStateProviderProps {
  readonly page: string;
  readonly children: ReactNode;
}

export function KeptStateProvider({ page, children }: KeptStateProviderProps) {
  const userId = useAppStore((app) => signedInUserId(app.marketplaceSession));
  const [kept, setKept] = useState(() => keptPages.get(page) ?? { userId, values: new Map() });
  if (userId !== undefined && userId !== kept.userId) setKept({ userId, values: new Map() });
  useEffect(() => void keptPages.set(page, kept), [page, kept]);
  return <KeptContext value={kept.values}>{children}</KeptContext>;
}

/**
 * Like `useState`, but the value comes back when the component is mounted again, unless it called
 * the third function. The fourth entry tells whether it came back. `key` is unique on the page, and
 * constant while the component is mounted.
 */
export function useKeptState<Value>(key: string, initial: () => Value) {
  const values = useKeptValues();
  const [isKept] = useState(() => values.has(key));
  // Only this hook stores under the key, so the value has its type.
  const [value, setValue] = useState(() =>
    values.has(key) ? (values.get(key) as Value) : initial(),
  );
  useEffect(() => void values.set(key, value), [values, key, value]);
  return [value, setValue, () => void values.delete(key), isKept] as const;
}

/** For a sign-out that the author asked for. */
export function forgetKeptState(): void {
  for (const { values } of keptPages.values()) values.clear();
}

function useKeptValues(): KeptValues {
  const values = useContext(KeptContext);
  if (values === null) throw new Error("Kept state must be used within KeptStateProvider.");
  return values;
}
