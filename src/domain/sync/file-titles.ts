/*
 * Maps the paths in a synced item to the labels an author knows them by. `syncFileTitle` asks
 * `titlesIn` for an item's map, and `titlesIn` picks a builder by the item's kind, which reads the
 * JSON among the item's own files. A builder whose JSON fails validation adds nothing, so the
 * lookup moves on to the next version and ends at the bare path. Maps are remembered by object, so
 * an item must not be changed in place after its first lookup.
 */
import { catalogProjectManifestSchema } from "@/domain/catalog/manifests";
import { memoizeWeakly } from "@/domain/core/memoize-weakly";
import { safeParse } from "@/domain/core/schema";
import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import { LONG_WORKSPACE_INDEX_PATH } from "@/domain/novels/files/long-files";
import { LongProjectManifestSchema } from "@/domain/novels/long-manifest";
import { canonicalLongWorkspaceIndexSchema } from "@/domain/novels/rules/index-validation";
import { projectLongWorkspaceTree } from "@/domain/novels/tree";
import type { SyncItem } from "./item";
import type { SyncIssue } from "./metadata";
import { SYNC_MODEL_SECRET_FILE } from "./models/item";
import { portableBookSchema } from "./portable-book";

const MANIFEST = "quillmere.json";
type Titles = ReadonlyMap<string, string>;

/** What the author knows a file of the issue as, such as "第一节 · 正文"; the path when nothing else. */
export function syncFileTitle({ local, versions, base }: SyncIssue, path: string): string {
  // Local comes first, then the versions in their order, then the base, so a file missing here
  // still gets its name from a side that has it. Null items are skipped.
  for (const item of [local, ...versions.map((version) => version.item), base]) {
    const title = item && titlesIn(item).get(path);
    if (title) return title;
  }
  return path;
}

/** Cached by the item's identity: to check a long novel's index takes a third of a second. */
const titlesIn = memoizeWeakly((item: SyncItem): Titles => {
  switch (item.kind) {
    case "book":
      return new Map([[MANIFEST, "作品结构"], ...bookTitles(item)]);
    case "long-book":
      return new Map([
        [MANIFEST, "作品信息"],
        [LONG_WORKSPACE_INDEX_PATH, "作品结构"],
        ...novelTitles(item),
      ]);
    case "model-config":
      return new Map([
        [MANIFEST, "模型设置"],
        [SYNC_MODEL_SECRET_FILE, "API Key"],
      ]);
    default:
      return new Map([[MANIFEST, "目录与说明"], ...libraryTitles(item)]);
  }
});

function bookTitles(item: SyncItem): Titles {
  const book = safeParse(portableBookSchema, jsonOf(item, MANIFEST));
  if (!book.success) return new Map();
  const { documents, characterStructure, plotStages, draft } = book.output;
  // A document that shares its id with a character or plot stage goes by that owner's title, not
  // its own. With any other character format, only plot stages can rename documents.
  const characters = characterStructure.format === "list" ? characterStructure.items : [];
  const owners = new Map([...characters, ...plotStages].map(({ id, title }) => [id, title]));
  return new Map([
    ...documents.map(({ id, title, path }) => [path, owners.get(id) ?? title] as const),
    ...draft.sections.flatMap(({ title, body, characterState }) => [
      [body.path, `${title} · 正文`] as const,
      [characterState.path, `${title} · 人物状态`] as const,
    ]),
  ]);
}

/** As the drawer leads to them: "正文 · 第一卷 · 第一章". */
function novelTitles(item: SyncItem): Titles {
  const manifest = safeParse(LongProjectManifestSchema, jsonOf(item, MANIFEST));
  const index = safeParse(
    canonicalLongWorkspaceIndexSchema,
    jsonOf(item, LONG_WORKSPACE_INDEX_PATH),
  );
  const titles = new Map<string, string>();
  // Placing documents in the tree takes both files, so one failure leaves the novel with just the
  // two fixed titles.
  if (!manifest.success || !index.success) return titles;
  for (const { recordFile } of index.output.ledger.commits)
    titles.set(recordFile.path, "连续性账本");
  // Goes depth first and hands each node's labels down. A node with a document still has its
  // children visited.
  const collect = (nodes: readonly WorkspaceTreeNode[], above: readonly string[]) => {
    for (const { label, document, children } of nodes) {
      const labels = [...above, label];
      if (document) titles.set(document.documentPath, labels.join(" · "));
      collect(children, labels);
    }
  };
  // Starting at the root's children keeps the root's own label out. Running after the ledger loop
  // lets the tree's label win if a path is in both.
  collect(projectLongWorkspaceTree(manifest.output, index.output).children, []);
  return titles;
}

function libraryTitles(item: SyncItem): Titles {
  const library = safeParse(catalogProjectManifestSchema, jsonOf(item, MANIFEST));
  // The schema also accepts manifests without entries, which have no titles to offer.
  if (!library.success || !("entries" in library.output)) return new Map();
  return new Map(library.output.entries.map(({ path, title }) => [path, title]));
}

/** Undefined for what no schema accepts. */
function jsonOf({ files }: SyncItem, path: string): unknown {
  try {
    return JSON.parse(files[path] ?? "");
  } catch {
    return undefined;
  }
}
