import { beforeEach, expect, test } from "vitest";
import type { AgentResourceLibraryBinding } from "@/domain/catalog/resource-bindings";
import { memoryPlatform } from "@/platform/memory/platform";
import {
  type ProposalStore,
  putSmallWorks,
  startProposalStore,
} from "../../../tests/support/storage/stored-proposals";

let store: ProposalStore;
let material: AgentResourceLibraryBinding & { domain: "material" };
let skill: AgentResourceLibraryBinding & { domain: "skill" };
beforeEach(async () => {
  const device = memoryPlatform();
  await putSmallWorks(device);
  store = await startProposalStore(device);
  const { libraries } = store.projects;
  const library = { title: "库", libraryType: "short" } as const;
  await libraries.createLibrary({ ...library, domain: "material", materialKind: "character" });
  const created = JSON.stringify(
    await libraries.createLibrary({ ...library, domain: "skill", skillKind: "style" }),
  );
  const idOf = (prefix: string) => new RegExp(`"id":"(${prefix}[^"]+)"`).exec(created)?.[1] ?? "";
  material = { domain: "material", kind: "plot", libraryId: idOf("materiallib") };
  skill = { domain: "skill", kind: "style", libraryId: idOf("skilllib") };
  const entry = { title: "文风", stageId: "draft", content: "短句。" } as const;
  await libraries.createEntry({ ...entry, domain: "skill", libraryId: skill.libraryId });
});

const save = (projectId: string, bindings: readonly AgentResourceLibraryBinding[]) =>
  store.resourceState.saveResourceBindings({ projectId, expectedRevision: 0, bindings });

test.each(["book_small", "longbook_small"])(
  "%s keeps its bindings, materials first",
  async (id) => {
    const saved = await save(id, [skill, material]);
    expect(saved).toMatchObject({ bindings: { revision: 1 }, selectedBindings: [material, skill] });
    expect(saved.descriptors.items).toHaveLength(1);
    expect(await store.resourceState.loadResourceState(id)).toEqual(saved);
    await expect(save(id, [])).rejects.toThrow("绑定已发生变化");
  },
);

test.each<[string, () => AgentResourceLibraryBinding[]]>([
  ["duplicate-library-binding", () => [material, { ...material, kind: "other" }]],
  ["library-not-found", () => [{ ...material, libraryId: "materiallib_gone" }]],
  ["library-kind-mismatch", () => [{ ...skill, kind: "plot" }]],
])("a save is refused, and writes nothing: %s", async (refusal, bindings) => {
  await expect(save("book_small", bindings())).rejects.toThrow(refusal);
  expect((await store.resourceState.loadResourceState("book_small")).bindings.revision).toBe(0);
});
