import { catalogProjectManifestSchema } from "@/domain/catalog/manifests";
import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import type { SyncItem } from "@/domain/sync/item";
import { assertProjectSyncItem, checkedSyncItem } from "@/domain/sync/item-checks";
import { portableBookSchema } from "@/domain/sync/portable-book";
import { PROJECT_MANIFEST_FILE } from "@/storage/files/layout/project-paths";
import type { SyncFiles } from "./files";
import { assertFilesPresent, LongSyncValidator } from "./long-validation";

/** Checks that an item is a whole project. An item that has passed is remembered by identity. */
export class SyncProjectValidator {
  private readonly passed = new WeakSet<SyncItem>();
  private readonly novels = new LongSyncValidator();

  /** Gives the item as the schema made it, which later parses accept by identity. */
  async validate(unchecked: SyncItem): Promise<SyncItem> {
    if (this.passed.has(unchecked)) return unchecked;
    const item = checkedSyncItem(unchecked);
    assertProjectSyncItem(item);
    if (item.kind === "long-book") await this.novels.validateLongSyncItem(item);
    else validateManifest(item);
    this.passed.add(item);
    return item;
  }
}

/** A missing manifest reads as null, which no schema accepts. */
export function manifestJson(files: SyncFiles): unknown {
  return JSON.parse(files[PROJECT_MANIFEST_FILE] ?? "null");
}

function validateManifest(item: SyncItem): void {
  const { manifest, referenced } = (item.kind === "book" ? readBook : readCatalogProject)(item);
  const { id, title, kind } = manifest;
  if (id !== item.id || title !== item.title || kind !== `quillmere.${item.kind}`) {
    throw new QuillmereError("storage", "作品身份不一致。");
  }
  assertFilesPresent(
    item.files,
    referenced.map(({ path }) => path),
  );
}

function readBook({ files }: SyncItem) {
  const manifest = parse(portableBookSchema, manifestJson(files));
  const sections = manifest.draft.sections.flatMap((each) => [each.body, each.characterState]);
  return { manifest, referenced: [...manifest.documents, ...sections] };
}

function readCatalogProject({ files }: SyncItem) {
  const manifest = parse(catalogProjectManifestSchema, manifestJson(files));
  return { manifest, referenced: "entries" in manifest ? manifest.entries : [] };
}
