import { LruCache } from "@/domain/core/lru-cache";
import { piecesOf } from "@/platform/browser/text-pieces";
import { LONG_TEXT_INDEX, resultOf } from "@/platform/browser/workspace-database";

/** What a file's entry holds: a short text itself, or the keys of a long one's pieces. */
export type FileContent = string | LongText;

interface LongText {
  readonly pieces: readonly string[];
}

export const LONG_TEXT_LENGTH = 2 ** 17;
/** Enough for the indexes of two large novels. */
const MAX_CACHED_PIECES = 200;

/**
 * Long texts are stored outside their files, in immutable pieces that files may share. The
 * index of a large novel has 30 MB: a change of it writes a few pieces, and a move none.
 */
export class LongTexts {
  /**
   * Pieces read from the database, by key. Pieces never change, so an entry is
   * dropped only on eviction or with its piece. Written pieces enter it when they are read back.
   */
  private readonly cache = new LruCache<string>(MAX_CACHED_PIECES);

  async put(store: IDBObjectStore, text: string): Promise<LongText> {
    const keyOfPiece = new Map<string | undefined, string>();
    // Keys are read inside this transaction, since a cached piece may have been deleted.
    for (const key of await keysOfPieces(store)) keyOfPiece.set(this.cache.peek(key), key);
    return {
      pieces: piecesOf(text).map((piece) => keyOfPiece.get(piece) ?? putPiece(store, piece)),
    };
  }

  async read(store: IDBObjectStore, { pieces }: LongText): Promise<string> {
    return (await Promise.all(pieces.map((key) => this.readPiece(store, key)))).join("");
  }

  /** Deletes the pieces whose files were replaced or deleted. */
  async dropUnused(store: IDBObjectStore): Promise<void> {
    const [keys, texts] = await Promise.all([
      keysOfPieces(store),
      resultOf<LongText[]>(store.index(LONG_TEXT_INDEX).getAll()),
    ]);
    const used = new Set(texts.flatMap(({ pieces }) => pieces));
    for (const key of keys.filter((one) => !used.has(one))) {
      store.delete(key);
      this.cache.delete(key);
    }
  }

  private async readPiece(store: IDBObjectStore, key: string): Promise<string> {
    const piece: unknown = this.cache.get(key) ?? (await resultOf(store.get(key)));
    if (typeof piece !== "string") throw new Error(`A piece of a long text is gone: ${key}`);
    this.cache.put(key, piece);
    return piece;
  }
}

/** The keys of entries are lists, and every list sorts after every string. */
async function keysOfPieces(store: IDBObjectStore): Promise<string[]> {
  const keys = await resultOf(store.getAllKeys(IDBKeyRange.bound("", [], false, true)));
  return keys.map(String);
}

function putPiece(store: IDBObjectStore, piece: string): string {
  const key = crypto.randomUUID();
  store.put(piece, key);
  return key;
}
