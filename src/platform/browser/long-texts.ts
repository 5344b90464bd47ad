import { piecesOf } from "@/platform/browser/text-pieces";
import { LONG_TEXT_INDEX, resultOf } from "@/platform/browser/workspace-database";

/** What a file's entry holds: a short text itself, or the keys of a long one's pieces. */
export type FileContent = string | LongText;

interface LongText {
  readonly pieces: readonly string[];
}

export const LONG_TEXT_LENGTH = 2 ** 17;
/** Enough for the indexes of two large novels. */
const MOST_KNOWN_PIECES = 200;

/**
 * Long texts lie apart from their files, in pieces that never change and that files may share. The
 * index of a large novel has 30 MB: a change of it writes a few pieces, and a move none.
 */
export class LongTexts {
  /** The pieces last read from the database, by their keys. Not those that were only written. */
  private readonly known = new Map<string, string>();

  async put(store: IDBObjectStore, text: string): Promise<LongText> {
    const keyOfPiece = new Map<string | undefined, string>();
    // Asked within this change: what is known may have been dropped since.
    for (const key of await keysOfPieces(store)) keyOfPiece.set(this.known.get(key), key);
    return {
      pieces: piecesOf(text).map((piece) => keyOfPiece.get(piece) ?? putPiece(store, piece)),
    };
  }

  async read(store: IDBObjectStore, { pieces }: LongText): Promise<string> {
    return (await Promise.all(pieces.map((key) => this.readPiece(store, key)))).join("");
  }

  /** Takes out the pieces whose files were replaced or deleted. */
  async dropUnused(store: IDBObjectStore): Promise<void> {
    const [keys, texts] = await Promise.all([
      keysOfPieces(store),
      resultOf<LongText[]>(store.index(LONG_TEXT_INDEX).getAll()),
    ]);
    const used = new Set(texts.flatMap(({ pieces }) => pieces));
    for (const key of keys.filter((one) => !used.has(one))) {
      store.delete(key);
      this.known.delete(key);
    }
  }

  private async readPiece(store: IDBObjectStore, key: string): Promise<string> {
    const piece: unknown = this.known.get(key) ?? (await resultOf(store.get(key)));
    if (typeof piece !== "string") throw new Error(`A piece of a long text is gone: ${key}`);
    this.known.delete(key); // to stand last again
    this.known.set(key, piece);
    for (const oldest of this.known.keys()) {
      if (this.known.size <= MOST_KNOWN_PIECES) break;
      this.known.delete(oldest);
    }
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
