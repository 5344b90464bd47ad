import { LONG_TEXT_INDEX, resultOf } from "@/platform/browser/workspace-database";

/** What a file's entry holds: a short text itself, or the key under which a long one lies. */
export type FileContent = string | { readonly longText: string };

const LONG_TEXT_LENGTH = 2 ** 17;

/** The keys of entries are lists, and every list sorts after every string. */
const everyLongText = () => IDBKeyRange.bound("", [], false, true);

/**
 * Long texts lie apart from their files, and never change. The index of a large novel has 30 MB: to
 * move it would otherwise mean to read and write it once more, with every change of the novel.
 */
export class LongTexts {
  /** A text that was read back is read again after its move. */
  private lastRead: WeakRef<{ readonly key: string; readonly text: string }> | undefined;

  /** Makes its requests at once, for the entry to go along with them. */
  contentFor(store: IDBObjectStore, text: string): FileContent {
    if (text.length < LONG_TEXT_LENGTH) return text;
    const longText = crypto.randomUUID();
    store.put(text, longText);
    return { longText };
  }

  async textOf(store: IDBObjectStore, content: FileContent): Promise<string> {
    if (typeof content === "string") return content;
    const key = content.longText;
    const known = this.lastRead?.deref();
    if (known?.key === key) return known.text;
    const text: unknown = await resultOf(store.get(key));
    if (typeof text !== "string") throw new Error(`A long text is gone: ${key}`);
    this.lastRead = new WeakRef({ key, text });
    return text;
  }

  /** Takes out those whose files were replaced or deleted. */
  async dropUnused(store: IDBObjectStore): Promise<void> {
    const keys = await resultOf(store.getAllKeys(everyLongText()));
    const files = store.index(LONG_TEXT_INDEX);
    const uses = await Promise.all(keys.map((key) => resultOf(files.count(key))));
    for (const [at, key] of keys.entries()) if (uses[at] === 0) store.delete(key);
  }
}
