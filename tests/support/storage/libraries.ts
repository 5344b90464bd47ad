/*
 * Fills a device with material and skill libraries through the app's own storage, and builds edits
 * and proposals for them by hand. Selections link the steps: adding a library gives its overview,
 * from which entries are added, and either can be typed into or turned into a mutation. A mutation
 * then goes into a proposal. Writes through the storage first load the revision that they state as
 * expected, so they have to run one after another.
 */
import type { AppStorage } from "@/application/compose-storage";
import { createShortWorkspaceContentRevision } from "@/domain/catalog/content-revision";
import type { CreateCatalogLibraryInput } from "@/domain/catalog/inputs";
import type { LibraryMutation } from "@/domain/catalog/library/mutation";
import type { LibraryProposal } from "@/domain/catalog/library/proposal";
import {
  type LibraryAddress,
  type LibrarySelection,
  libraryDocumentId,
  libraryOverviewSelection,
} from "@/domain/catalog/library/selection";
import { memoryPlatform } from "@/platform/memory/platform";
import type { Platform } from "@/platform/platform";
import { appStorageOn } from "./workspace";

export const STYLE_SKILLS = {
  domain: "skill",
  title: "文风",
  libraryType: "long",
  skillKind: "style",
} as const;

export const MIXED_MATERIALS = {
  domain: "material",
  title: "素材",
  libraryType: "long",
  materialKind: "mixed",
} as const;

/** Makes a library, and gives its overview. */
export async function addLibrary(
  { projects }: AppStorage,
  input: CreateCatalogLibraryInput = MIXED_MATERIALS,
): Promise<LibrarySelection> {
  // The result holds the lists of libraries, not the new one alone; the last of the matching
  // domain is taken as the new one.
  const { materials, skills } = await projects.libraries.createLibrary(input);
  const libraryId = (input.domain === "skill" ? skills : materials).at(-1)?.id ?? "";
  // A null entryId selects the overview instead of an entry.
  return { domain: input.domain, libraryId, entryId: null };
}

/**
 * Creates the entry first and types its text in a second save. Without a text the entry stays as
 * it was created, while "" is still saved.
 */
export async function addEntry(
  storage: AppStorage,
  library: LibraryAddress,
  title: string,
  text?: string,
): Promise<LibrarySelection> {
  const overview = libraryOverviewSelection(library);
  // The creation states the project revision it expects, so that is loaded right before, even if
  // the caller has just added another entry.
  const { projectRevision } = await storage.libraryManagement.loadDocument(overview);
  const entry = await storage.libraryManagement.manage(overview, {
    kind: "create-entry",
    expectedProjectRevision: projectRevision,
    title,
    stageId: stageOf(library),
  });
  // The management call may give no selection, which would otherwise surface later as a confusing
  // failure.
  if (!entry) throw new Error("No entry was created.");
  if (text !== undefined) await typeInto(storage, entry, text);
  return entry;
}

/**
 * Loads the revision right before saving, so the text replaces whatever is stored now. For a save
 * on an outdated revision, call saveDocument directly.
 */
export async function typeInto(storage: AppStorage, selection: LibrarySelection, text: string) {
  const { revision } = await storage.libraryManagement.loadDocument(selection);
  return storage.libraryManagement.saveDocument(selection, text, revision);
}

/** A device with the material library "素材", whose entry "雨夜" reads "旧文". */
export async function deviceWithLibrary(device: Platform = memoryPlatform()) {
  // The workspace is claimed before a storage is built on the device.
  await device.claimWorkspace();
  const storage = appStorageOn(device);
  const overview = await addLibrary(storage);
  const entry = await addEntry(storage, overview, "雨夜", "旧文");
  return { device, storage, libraries: storage.libraryManagement, overview, entry };
}

/** An edit of the selected entry or overview. */
export function editMutation(
  selection: LibrarySelection,
  before: string,
  text: string,
  title = "雨夜",
): LibraryMutation {
  // Decides the kind: null makes an "edit-overview" without stage or entry id, an id makes an
  // "edit" with both.
  const { entryId } = selection;
  const common = {
    ...mutationFields(selection, before, text, title),
    documentId: libraryDocumentId(selection),
  };
  if (entryId === null) {
    return { kind: "library-overview-mutation", operation: "edit-overview", ...common };
  }
  const stageId = stageOf(selection);
  return { kind: "library-entry-mutation", operation: "edit", ...common, stageId, entryId };
}

/**
 * The changes come last and win over the defaults, so a test can set a single field, such as
 * another stageId.
 */
export function createMutation(
  library: LibraryAddress,
  title: string,
  changes: Partial<Extract<LibraryMutation, { operation: "create" }>> = {},
): LibraryMutation {
  // Nothing exists before a creation, so the base revision is that of the empty text.
  return {
    kind: "library-entry-mutation",
    operation: "create",
    ...mutationFields(library, "", "新文", title),
    stageId: stageOf(library),
    ...changes,
  };
}

export function libraryProposal(
  id: string,
  mutation: LibraryMutation,
  changes: Partial<LibraryProposal> = {},
): LibraryProposal {
  // Only the operation "edit" gets the base text "旧文", the same as the entry of the prepared
  // device. For "create" and "edit-overview" it is "", so an overview with a text needs
  // baseContent among the changes.
  const time = "2026-01-01T00:00:00.000Z";
  return {
    schemaVersion: 1,
    id,
    runId: "run_1",
    sessionId: "session_1",
    assistantMessageId: "message_1",
    toolCallIds: ["call_1"],
    mutation,
    baseContent: mutation.operation === "edit" ? "旧文" : "",
    status: "pending",
    statusMessage: "等待审阅。",
    approvalMode: "request-approval",
    createdAt: time,
    updatedAt: time,
    ...changes,
  };
}

function mutationFields(library: LibraryAddress, before: string, text: string, title: string) {
  const { domain, libraryId } = library;
  // Derived from the text before the change. If that differs from the stored text, the mutation
  // stands on another base, which is how a conflict can be set up.
  const baseRevision = createShortWorkspaceContentRevision(before);
  return { domain, libraryId, title, text, baseRevision, summary: "一处修改" };
}

/**
 * Skills and materials have different stages: a skill entry gets "draft", a material entry
 * "other".
 */
function stageOf({ domain }: LibraryAddress): string {
  return domain === "skill" ? "draft" : "other";
}
