import {
  type LibraryManualChange,
  libraryManualChangeSchema,
} from "@/domain/catalog/library/manual-change";
import {
  type LibrarySelection,
  libraryOverviewSelection,
} from "@/domain/catalog/library/selection";
import { updateSkillMarkdownMetadata } from "@/domain/catalog/skill-markdown";
import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import {
  entriesOf,
  type LibraryEntry,
  nextManifest,
  withEntryChanged,
} from "@/storage/libraries/manifest";
import { deleteCatalogLibrary } from "@/storage/libraries/transactions/deletion";
import { assertStageAllowed, isTitleTaken, planNewEntry } from "./changes";
import { findEntry, type LibraryFileAccess, type OpenLibrary } from "./file-access";

/** Gives the selection to show next; null when the library was deleted. */
export async function applyLibraryManualChange(
  files: LibraryFileAccess,
  library: OpenLibrary,
  selection: LibrarySelection,
  input: LibraryManualChange,
): Promise<LibrarySelection | null> {
  const change = parse(libraryManualChangeSchema, input);
  const { manifest } = library;
  files.assertMutable(library);
  if (change.expectedProjectRevision !== manifest.revision) {
    throw new QuillmereError("storage", "资料库已在外部更新，请重新打开后再操作。");
  }
  const now = files.options.now();

  switch (change.kind) {
    case "delete-library":
      if (selection.entryId !== null) {
        throw new QuillmereError("storage", "请从库名称右侧删除资料库。");
      }
      await deleteCatalogLibrary(files.options, library.registration);
      return null;
    case "rename-library":
      await files.commit(library, {
        manifest: nextManifest(manifest, now, { title: change.title }),
      });
      return selection;
    case "create-entry": {
      const { title, stageId } = change;
      assertStageAllowed(library, stageId);
      assertTitleFree(library, { title, stageId });
      const text = selection.domain === "skill" ? skillTemplate(title) : "";
      const plan = await planNewEntry(files, library, { title, stageId, text }, now);
      await files.commit(library, plan);
      return { ...selection, entryId: plan.entryId };
    }
    case "rename-entry": {
      const { id, stageId } = requireEntry(library, selection);
      const { title } = change;
      assertTitleFree(library, { id, stageId, title });
      const renamed = withEntryChanged(manifest, id, { title, updatedAt: now });
      await files.commit(library, { manifest: nextManifest(manifest, now, renamed) });
      return selection;
    }
    case "delete-entry": {
      const deleted = requireEntry(library, selection);
      const entries = entriesOf(manifest).filter((entry) => entry !== deleted);
      await files.commit(library, {
        manifest: nextManifest(manifest, now, { entries }),
        removals: [deleted.path],
      });
      return libraryOverviewSelection(selection);
    }
  }
}

function assertTitleFree(library: OpenLibrary, entry: Parameters<typeof isTitleTaken>[1]): void {
  if (isTitleTaken(library, entry, (title) => title.trim().toLocaleLowerCase())) {
    throw new QuillmereError("storage", "当前栏目已有同名条目，请修改标题。");
  }
}

function skillTemplate(title: string): string {
  const header = updateSkillMarkdownMetadata(`# ${title}\n\n请在此补充可执行的写作方法。\n`, {
    name: title,
    description: `关于“${title}”的写作方法。`,
  });
  if (!header.updated) throw new QuillmereError("storage", header.message);
  return header.content;
}

function requireEntry(library: OpenLibrary, { entryId }: LibrarySelection): LibraryEntry {
  const entry = findEntry(library, entryId);
  if (!entry) throw new QuillmereError("storage", "条目已不存在，请重新打开资料库。");
  return entry;
}
