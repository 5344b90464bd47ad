import { createStore } from "zustand/vanilla";
import { failureText } from "@/ui/sync/texts";

export interface KeySetDraftOptions {
  /** The list as it is stored at this moment; undefined while there is none. */
  readonly current: () => readonly string[] | undefined;
  readonly commit: (keys: readonly string[]) => Promise<unknown>;
  readonly failed: (message: string) => void;
}

interface DraftState {
  /** The whole list that is to be stored, or null without an unsaved change. */
  readonly draft: readonly string[] | null;
  readonly saving: boolean;
}

const SAVE_DELAY_MS = 300;

/** Unsaved changes to a stored list of keys: debounced, with one save in flight at a time. */
export class KeySetDraft {
  readonly state = createStore<DraftState>(() => ({ draft: null, saving: false }));
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly options: KeySetDraftOptions) {}

  setKeys(keys: readonly string[], present: boolean): void {
    const { draft, saving } = this.state.getState();
    const base = draft ?? this.options.current();
    if (base === undefined) return;
    const next = new Set(base);
    for (const key of keys) {
      if (present) next.add(key);
      else next.delete(key);
    }
    this.state.setState({ draft: [...next] });
    if (!saving) this.scheduleSave();
  }

  async save(): Promise<void> {
    clearTimeout(this.timer);
    const { draft, saving } = this.state.getState();
    const stored = this.options.current();
    if (saving || draft === null || stored === undefined) return;
    if (haveSameKeys(draft, stored)) return this.state.setState({ draft: null });

    this.state.setState({ saving: true });
    try {
      await this.options.commit(draft);
    } catch (failure) {
      this.state.setState({ draft: null, saving: false });
      return this.options.failed(failureText(failure, "同步范围未保存。"));
    }
    const latest = this.state.getState().draft;
    this.state.setState({ draft: latest === draft ? null : latest, saving: false });
    if (latest !== draft) this.scheduleSave();
  }

  private scheduleSave(): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.save(), SAVE_DELAY_MS);
  }
}

function haveSameKeys(draft: readonly string[], stored: readonly string[]): boolean {
  const storedKeys = new Set(stored);
  return draft.length === stored.length && draft.every((key) => storedKeys.has(key));
}
