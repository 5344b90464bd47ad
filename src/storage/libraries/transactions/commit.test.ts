/*
 * Tests the transaction that changes several files of a library as one. Plans that break a rule
 * are given both to the commit and, as an intent already on disk, to the recovery, and either way
 * the library's files have to stay as they were. A text that can't be stored must be refused
 * without blocking the library.
 */
import { expect, test } from "vitest";
import { memoryPlatform } from "@/platform/memory/platform";
import { libraryProposalPath } from "@/storage/libraries/proposal-path";
import { utf8Files } from "../../../../tests/support/disk/utf8-files";
import { textsIn } from "../../../../tests/support/storage/files";
import {
  deviceWithLibrary,
  editMutation,
  libraryProposal,
  typeInto,
} from "../../../../tests/support/storage/libraries";
import {
  CATALOG_LIBRARY_INTENT_PATH,
  commitCatalogLibraryTransaction,
  recoverCatalogLibraryTransaction,
} from "./commit";

const ROOT = "catalog-projects/materials/素材";

test("a plan that doesn't fit the library is neither committed nor replayed", async () => {
  const { storage, entry } = await deviceWithLibrary();
  const { files } = storage;
  const listed = { path: `entries/${entry.entryId}.md`, content: "新文" };
  const content = JSON.stringify(libraryProposal("a", editMutation(entry, "旧文", "新文")));
  // Valid by itself, so the last plan can only be refused for removing a text that is still
  // listed.
  const sound = { path: libraryProposalPath("a"), content };
  // The first three are refused by the schema, which looks at the plan alone, the others by the
  // comparison with the manifest.
  const plans = [
    { writes: [{ path: "../别的/a.md", content }], refusal: "Invalid library transaction target." },
    { writes: [{ path: "conversation.json", content }], refusal: "Invalid library transaction" },
    { writes: [listed], removals: [listed.path], refusal: "Duplicate removal target." },
    { writes: [listed], libraryId: "materiallib_x", refusal: "身份不一致" },
    { writes: [{ path: "entries/a.md", content }], refusal: "未登记正文" },
    { writes: [{ path: libraryProposalPath("b"), content }], refusal: "提案目标不一致" },
    { writes: [sound], removals: [listed.path], refusal: "仍在使用的正文" },
  ];
  const before = await textsIn(files.backend, ROOT);
  const intentPath = `${ROOT}/${CATALOG_LIBRARY_INTENT_PATH}`;
  for (const { writes, removals, libraryId = entry.libraryId, refusal } of plans) {
    await expect(
      commitCatalogLibraryTransaction(files, ROOT, libraryId, writes, removals),
    ).rejects.toThrow(refusal);
    expect(await textsIn(files.backend, ROOT)).toEqual(before);

    // Written directly, since the commit stores no plan that it refuses. JSON.stringify drops
    // removals that are undefined, so the field is absent, as the schema wants it.
    const intent = JSON.stringify({ schemaVersion: 1, libraryId, writes, removals });
    await files.backend.write(intentPath, intent);
    expect(await recoverCatalogLibraryTransaction(files, ROOT)).toBe(false);
    const after = await textsIn(files.backend, ROOT);
    // The refused intent keeps its text, under a name that begins with its old path.
    const aside = Object.keys(after).find((path) => path.startsWith(intentPath)) ?? "";
    expect(after).toEqual({ ...before, [aside]: intent });
    // Cleared so that the next plan meets the same files as the first.
    await files.backend.delete(aside);
  }
});

test("a text that no file can hold is refused, and its library stays usable", async () => {
  const memory = memoryPlatform();
  const device = { ...memory, files: utf8Files(memory.files) };
  const { storage, libraries, entry } = await deviceWithLibrary(device);
  // The last character is the first half of a surrogate pair without its second, which has no form
  // in UTF-8.
  await expect(typeInto(storage, entry, "半\ud83d")).rejects.toThrow();
  expect((await libraries.loadDocument(entry)).content).toBe("旧文");
});
