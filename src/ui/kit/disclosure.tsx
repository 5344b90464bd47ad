import {
  createContext,
  type ReactNode,
  type SetStateAction,
  useCallback,
  useContext,
  useMemo,
  useState,
  useSyncExternalStore,
} from "react";
import { DisclosureStore } from "./disclosure-store";

interface Scope {
  readonly store: DisclosureStore;
  readonly path: readonly string[];
}

const ScopeContext = createContext<Scope | null>(null);

/** Holds the open and closed flags of a list above its rows, so that they survive recycling. */
export function ConversationDisclosureProvider({ children }: { readonly children: ReactNode }) {
  const [scope] = useState<Scope>(() => ({ store: new DisclosureStore(), path: [] }));
  return <ScopeContext value={scope}>{children}</ScopeContext>;
}

interface DisclosureScopeProps {
  readonly id: string;
  /** Ignores the enclosing scopes, for a card that keeps its flags when it moves. */
  readonly absolute?: boolean;
  readonly children: ReactNode;
}

export function ConversationDisclosureScope({
  id,
  absolute = false,
  children,
}: DisclosureScopeProps) {
  const { store, path } = useScope();
  const scope = useMemo(
    () => ({ store, path: absolute ? [id] : [...path, id] }),
    [store, path, id, absolute],
  );
  return <ScopeContext value={scope}>{children}</ScopeContext>;
}

/** Like `useState`, but kept in the enclosing store under the path of the enclosing scopes. */
export function useConversationDisclosure(id: string, initial = false) {
  const { store, path } = useScope();
  const key = JSON.stringify([...path, id]);
  const subscribe = useCallback(
    (listener: () => void) => store.subscribe(key, listener),
    [store, key],
  );
  const read = () => store.get(key) ?? initial;
  const set = (next: SetStateAction<boolean>) =>
    store.set(key, typeof next === "function" ? next(read()) : next);
  return [useSyncExternalStore(subscribe, read, read), set] as const;
}

/** Without an enclosing scope, flags live as long as the component. */
function useScope(): Scope {
  const [own] = useState<Scope>(() => ({ store: new DisclosureStore(), path: [] }));
  return useContext(ScopeContext) ?? own;
}
