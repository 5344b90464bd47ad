import { catalogProjectManifestSchema } from "@/domain/catalog/manifests";
import { serializeJson } from "@/domain/core/text/json-text";
import { memoryPlatform } from "@/platform/memory/platform";
import { readValidatedJson } from "@/storage/files/validated-json";
import { LIBRARY_PROPOSALS_DIRECTORY } from "@/storage/libraries/proposal-path";
import { faultyFiles } from "../tests/support/disk/faults";
import { utf8Files } from "../tests/support/disk/utf8-files";
import { addLibrary, editMutation, libraryProposal } from "../tests/support/storage/libraries";
import { appStorageOn } from "../tests/support/storage/workspace";
import type { Bench } from "./run";

const ENTRIES = 4000;
const OLD_PROPOSALS = 1000;
const ROOT = "catalog-projects/materials/素材";
const TEXT = "雨落在屋檐上，灯还亮着。".repeat(100);

/** Saving and opening an entry of a nearly full library with a long history. */
const libraries: Bench = async (compare) => {
  const { device, entry } = await largeLibrary();
  const files = faultyFiles(device.files);
  const restart = () => appStorageOn({ ...device, files });
  const { libraryManagement, files: plain } = restart();
  let document = await libraryManagement.loadDocument(entry);

  async function save(): Promise<void> {
    const { content, revision } = document;
    document = await libraryManagement.saveDocument(entry, `${content}字`, revision);
  }
  async function rewriteManifest(): Promise<void> {
    const path = `${ROOT}/quillmere.json`;
    const manifest = await readValidatedJson(plain.backend, path, catalogProjectManifestSchema);
    await plain.writer.write(path, serializeJson(manifest));
  }

  // The baseline changes the manifest's version, so no round finds it in the cache.
  const beside = ["reading, checking and writing its manifest", rewriteManifest] as const;
  const size = "4,000 entries, 1,000 old proposals";
  await compare({ what: "a typed save", ours: [size, save], beside });
  await compare({
    what: "open an entry",
    ours: [size, () => libraryManagement.load(entry, true)],
    beside,
  });
  await compare({
    what: "… first after a start",
    ours: [size, () => restart().libraryManagement.load(entry, true)],
    beside,
  });
  const opened = files.calls.filter((call) => call.includes(`${LIBRARY_PROPOSALS_DIRECTORY}/`));
  if (opened.length > 0) throw new Error(`${opened.length} old proposals were opened.`);
};

async function largeLibrary() {
  const memory = memoryPlatform();
  const device = { ...memory, files: utf8Files(memory.files) };
  await device.claimWorkspace();
  const storage = appStorageOn(device);
  const { backend, now } = storage.files;
  const overview = await addLibrary(storage);
  const entries = Array.from({ length: ENTRIES }, (_, at) => ({
    id: `entry_${at}`,
    title: `条目 ${at}`,
    path: `entries/entry_${at}.md`,
    stageId: "other",
    createdAt: now(),
    updatedAt: now(),
  }));
  for (const { path } of entries) await backend.write(`${ROOT}/${path}`, TEXT);
  const [manifest] = (await storage.libraryManagement.catalog()).materials;
  await backend.write(`${ROOT}/quillmere.json`, serializeJson({ ...manifest, entries }));

  const entry = { ...overview, entryId: `entry_${ENTRIES - 1}` };
  const mutation = editMutation(entry, TEXT, `${TEXT}。`);
  for (let at = 0; at < OLD_PROPOSALS; at += 1) {
    const old = { baseContent: TEXT, status: "rejected", sessionId: `session_${at % 50}` } as const;
    await storage.libraryManagement.saveProposal(libraryProposal(`run:${at}`, mutation, old));
  }
  await storage.libraryManagement.load(entry); // as after every run: it indexes the new proposals
  return { device, entry };
}

export default libraries;
