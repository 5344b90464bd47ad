import { QuillmereError } from "@/domain/core/app-error";
import { LruCache } from "@/domain/core/lru-cache";
import { parse, safeParse } from "@/domain/core/schema";
import { sha256Hex, toHex, utf8Encode } from "@/domain/core/sha256";
import type { Digests } from "@/platform/platform";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import {
  assertSafeWorkspacePath,
  joinWorkspacePath,
} from "@/storage/files/backend/file-tree-paths";
import {
  CONVERSATION_BLOB_BRANCH_SIZE,
  CONVERSATION_BLOB_CHUNK_UNITS,
  CONVERSATION_BLOB_MAX_DEPTH,
  CONVERSATION_BLOB_MAX_NODE_BYTES,
  CONVERSATION_BLOB_MAX_TEXT_UNITS,
  type ConversationBlobNode,
  type ConversationBlobReference,
  conversationBlobNodeSchema,
  conversationBlobReferenceSchema,
} from "./files";

const WRITING_FAILED = "会话分块无法保存，请释放存储空间后重试。";
const READING_FAILED = "会话分块无法读取，原始数据已保留，请恢复备份后重试。";

/** Anything longer, in a list of ids and hashes, holds at least one whole hash. */
const LONGEST_SHARED_END = 256;

export interface ConversationBlobStoreOptions {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
  readonly directory: string;
  /** Shared by the stores of one workspace. */
  readonly digests?: NodeDigests;
  /** Receives the hash of each node that is written where there was none. */
  readonly created?: Set<string>;
}

/** Caches parsed nodes by path for one read of many texts. Nodes never change. */
export interface BlobNodeCache {
  get(path: string): ConversationBlobNode | undefined;
  put(path: string, node: ConversationBlobNode, fileLength: number): void;
}

/** A node with its subtree. Its text is joined only after the total length has been checked. */
interface Subtree {
  readonly text: string;
  readonly children: readonly Subtree[];
  readonly length: number;
  readonly height: number;
}

/**
 * Stores long texts as trees of small content-addressed files. Equal pieces are stored once, no
 * file ever changes, and every read verifies the digest. A damaged one is replaced when its text is
 * stored again.
 */
export class ConversationBlobStore {
  private readonly backend: FileTreeBackend;
  private readonly writer: AtomicFileWriter;
  private readonly directory: string;
  private readonly digests: NodeDigests;
  private readonly created: Set<string> | undefined;

  constructor(options: ConversationBlobStoreOptions) {
    this.backend = options.backend;
    this.writer = options.writer;
    this.directory = assertSafeWorkspacePath(options.directory);
    this.digests = options.digests ?? new NodeDigests();
    this.created = options.created;
  }

  nodePath(reference: ConversationBlobReference): string {
    if (!safeParse(conversationBlobReferenceSchema, reference).success) {
      throw new QuillmereError("storage", READING_FAILED);
    }
    return joinWorkspacePath(this.directory, `${reference.hash}.json`);
  }

  exists(reference: ConversationBlobReference): Promise<boolean> {
    return this.backend.exists(this.nodePath(reference));
  }

  /**
   * Stores a text and returns its root; `hashes` receives the hashes of all its nodes. Nodes known
   * to be stored are skipped, which are most nodes of a growing text.
   */
  async put(
    text: string,
    hashes = new Set<string>(),
    inPlace?: ReadonlySet<string>,
  ): Promise<ConversationBlobReference> {
    try {
      if (text.length > CONVERSATION_BLOB_MAX_TEXT_UNITS) throw new Error("The text is too long.");
      return await this.putTree(text, hashes, inPlace);
    } catch (cause) {
      throw new QuillmereError("storage", WRITING_FAILED, { cause });
    }
  }

  /** These nodes no longer count as created here: an unread session may have lost the same ones. */
  share(hashes: Iterable<string>): void {
    for (const hash of hashes) this.created?.delete(hash);
  }

  async read(
    reference: ConversationBlobReference,
    cache?: BlobNodeCache,
    hashes?: Set<string>,
  ): Promise<string> {
    const tree = await this.loadTree(reference, cache);
    for (const hash of tree.hashes) hashes?.add(hash);
    return textOf(tree.root);
  }

  /** The hash of a text's last node, when it is as short as "]}", with which many texts end. */
  sharedEndOf(text: string): string | undefined {
    const chunks = textChunks(text);
    const end = chunks.at(-1) ?? "";
    if (chunks.length === 1 || end.length > LONGEST_SHARED_END) return undefined;
    return this.digests.of(JSON.stringify(leafNode(end)));
  }

  /** The paths of all nodes that a text needs. */
  async references(reference: ConversationBlobReference): Promise<Set<string>> {
    const { hashes } = await this.loadTree(reference);
    return new Set(Array.from(hashes, (hash) => this.nodePath({ hash })));
  }

  private async putTree(
    text: string,
    stored: Set<string>,
    inPlace?: ReadonlySet<string>,
  ): Promise<ConversationBlobReference> {
    const put = (node: ConversationBlobNode) => this.putNode(node, stored, inPlace);
    let level: ConversationBlobReference[] = [];
    for (const chunk of textChunks(text)) {
      level.push(await put(leafNode(chunk)));
    }
    while (level.length > 1) {
      const branches: ConversationBlobReference[] = [];
      for (let start = 0; start < level.length; start += CONVERSATION_BLOB_BRANCH_SIZE) {
        const children = level.slice(start, start + CONVERSATION_BLOB_BRANCH_SIZE);
        branches.push(await put({ schemaVersion: 1, type: "branch", children }));
      }
      level = branches;
    }
    const [root] = level;
    if (root === undefined) throw new Error("Every text has a chunk.");
    return root;
  }

  private async putNode(
    node: ConversationBlobNode,
    stored: Set<string>,
    inPlace?: ReadonlySet<string>,
  ): Promise<ConversationBlobReference> {
    const text = JSON.stringify(node);
    const reference = { hash: this.digests.of(text) };
    if (stored.has(reference.hash)) return reference;
    if (!inPlace?.has(reference.hash)) {
      const path = this.nodePath(reference);
      const isThere = await this.backend.exists(path);
      if (!isThere) this.created?.add(reference.hash);
      // Its name says what a damaged one must hold.
      const isWhole = isThere && (await this.backend.read(path).catch(() => null)) === text;
      if (!isWhole) await this.writer.writeForRecord(path, text);
    }
    stored.add(reference.hash);
    return reference;
  }

  private async loadTree(
    root: ConversationBlobReference,
    cache?: BlobNodeCache,
  ): Promise<{ readonly root: Subtree; readonly hashes: Iterable<string> }> {
    const loaded = new Map<string, Subtree>();
    const load = async (reference: ConversationBlobReference, depth: number): Promise<Subtree> => {
      const known = loaded.get(reference.hash);
      // A node can stand in several places, and each must be within the limit.
      if (depth + (known?.height ?? 0) > CONVERSATION_BLOB_MAX_DEPTH) throw new Error("Too deep.");
      if (known) return known;
      const node = await this.loadNode(reference, cache);
      const children: Subtree[] = [];
      if (node.type === "branch") {
        for (const child of node.children) children.push(await load(child, depth + 1));
      }
      const subtree = node.type === "text" ? leaf(node.text) : branch(children);
      loaded.set(reference.hash, subtree);
      return subtree;
    };
    try {
      return { root: await load(root, 0), hashes: loaded.keys() };
    } catch (cause) {
      throw new QuillmereError("storage", READING_FAILED, { cause });
    }
  }

  private async loadNode(
    reference: ConversationBlobReference,
    cache?: BlobNodeCache,
  ): Promise<ConversationBlobNode> {
    const path = this.nodePath(reference);
    const cached = cache?.get(path);
    if (cached) return cached;
    const text = await this.backend.read(path);
    if ((await this.digests.ofStored(text)) !== reference.hash) {
      throw new Error(`Damaged node: ${path}`);
    }
    const node = parse(conversationBlobNodeSchema, JSON.parse(text));
    cache?.put(path, node, text.length);
    return node;
  }
}

/** Caches the digests of node texts, since a growing text keeps nearly all of its nodes. */
export class NodeDigests {
  private readonly known = new LruCache<string>(2_097_152);

  constructor(private readonly native?: Digests) {}

  /** Of a text that was read. Script takes seconds on a phone for a long chat, the device doesn't. */
  async ofStored(nodeText: string): Promise<string> {
    const known = this.known.get(nodeText);
    if (known !== undefined || this.native === undefined) return known ?? this.of(nodeText);
    const digest = toHex(await this.native.sha256(nodeBytes(nodeText)));
    this.known.put(nodeText, digest, nodeText.length + digest.length);
    return digest;
  }

  of(nodeText: string): string {
    const known = this.known.get(nodeText);
    if (known !== undefined) return known;
    const digest = sha256Hex(nodeBytes(nodeText));
    this.known.put(nodeText, digest, nodeText.length + digest.length);
    return digest;
  }
}

function nodeBytes(nodeText: string): Uint8Array<ArrayBuffer> {
  // Checked first: encoding a huge damaged file would exhaust the memory.
  if (nodeText.length > CONVERSATION_BLOB_MAX_NODE_BYTES) throw new Error("The node is too large.");
  const bytes = utf8Encode(nodeText);
  if (bytes.length > CONVERSATION_BLOB_MAX_NODE_BYTES) throw new Error("The node is too large.");
  return bytes;
}

/** Cuts a text into pieces for the leaves, never between the two halves of a character. */
function textChunks(text: string): readonly string[] {
  const chunks: string[] = [];
  let start = 0;
  do {
    let end = Math.min(start + CONVERSATION_BLOB_CHUNK_UNITS, text.length);
    if (end < text.length && (text.codePointAt(end - 1) ?? 0) > 0xffff) end -= 1;
    chunks.push(text.slice(start, end));
    start = end;
  } while (start < text.length);
  return chunks;
}

function leafNode(text: string): ConversationBlobNode {
  return { schemaVersion: 1, type: "text", text };
}

function leaf(text: string): Subtree {
  return { text, children: [], length: text.length, height: 0 };
}

/** A small damaged file can name the same long children again and again. */
function branch(children: readonly Subtree[]): Subtree {
  const length = children.reduce((sum, child) => sum + child.length, 0);
  if (length > CONVERSATION_BLOB_MAX_TEXT_UNITS) throw new Error("The text is too long.");
  const height = 1 + Math.max(...children.map((child) => child.height));
  return { text: "", children, length, height };
}

function textOf({ text, children, length }: Subtree): string {
  if (length === 0) return ""; // the length limit alone would not stop a tree that repeats empty leaves
  return text + children.map(textOf).join("");
}
