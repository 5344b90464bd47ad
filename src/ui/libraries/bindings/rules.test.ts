/*
 * Checks how toggles change a list of bindings, how rows are put together from three sources, and
 * which rows a filter leaves. The grouping and filter tests share `GROUPS`, so a change to its
 * input affects both.
 */
import { expect, test } from "vitest";
import type { MaterialKind, SkillKind } from "@/domain/catalog/kinds";
import type { AgentResourceDescriptor } from "@/domain/catalog/resource-descriptors";
import { filterLibraries, type LibraryFilter } from "./filter";
import { groupAgentResourceLibraries, toggleAgentResourceLibraryBinding } from "./rules";

/**
 * `as const` keeps the domain a literal type, which a binding requires.
 */
const material = (libraryId: string, kind: MaterialKind) =>
  ({ domain: "material", kind, libraryId }) as const;
const skill = (libraryId: string, kind: SkillKind) =>
  ({ domain: "skill", kind, libraryId }) as const;

/**
 * Accepts a kind that doesn't fit the domain, which the "odd" library below needs. The title
 * doubles as entry id and the library id as library title.
 */
function descriptor(
  binding: Pick<AgentResourceDescriptor, "domain" | "kind" | "libraryId">,
  title: string,
): AgentResourceDescriptor {
  const texts = { title, libraryTitle: binding.libraryId, description: "" };
  return {
    ...binding,
    ...texts,
    runtimeId: title,
    entryId: title,
    available: true,
    unavailableReason: null,
  };
}

// Material keys leave out the kind, so "material:a" matches and is removed. The skill keys differ
// by kind, so the new binding is added and then replaces the old one, as a library may be bound
// once.
test.each([
  ["unticks a material of any kind", [material("a", "plot")], material("a", "character"), []],
  [
    "moves a skill library to another kind",
    [skill("s", "plot")],
    skill("s", "style"),
    [skill("s", "style")],
  ],
  [
    "sorts materials first",
    [skill("s", "plot")],
    material("z", "plot"),
    [material("z", "plot"), skill("s", "plot")],
  ],
])("a toggle %s", (_name, bindings, toggled, expected) => {
  expect(toggleAgentResourceLibraryBinding(bindings, toggled)).toEqual(expected);
});

/**
 * Library a has two entries of different kinds, which share one row; the catalog then sets its
 * kind to "other" and its count to 9. "odd" is dropped, as skills have no kind "character".
 */
const GROUPS = groupAgentResourceLibraries(
  [
    descriptor(material("a", "plot"), "Rain"),
    descriptor(material("a", "draft"), "Snow"),
    descriptor({ domain: "skill", kind: "character", libraryId: "odd" }, "Rain"),
    descriptor(skill("s", "plot"), "Rain"),
  ],
  [material("gone", "other"), skill("s", "plot")],
  [
    { binding: material("a", "other"), libraryTitle: "a", description: "", entryCount: 9 },
    { binding: skill("s", "style"), libraryTitle: "s", description: "短句", entryCount: 1 },
  ],
);

// Both "s" rows have the same title, so the stable sort leaves them as inserted: the descriptor's
// first, then the catalog's.
test("rows come from the agent's entries, the catalog, and bindings whose library is gone", () => {
  expect(GROUPS).toMatchObject([
    { libraryTitle: "已丢失的素材库", entryCount: 0, selectable: false },
    { binding: material("a", "other"), entryCount: 9, descriptors: { length: 2 } },
    { binding: skill("s", "plot"), entryCount: 1, selectable: true },
    { binding: skill("s", "style"), descriptors: [], selectable: true },
  ]);
});

// "plot" alone finds nothing, as the catalog files a under "other". With the query "rain" the
// category no longer counts, and a is found by its entry's title.
test.each<[Partial<LibraryFilter>, string[]]>([
  [{}, ["已丢失的素材库", "a"]],
  [{ category: "plot" }, []],
  [{ onlyTicked: true }, ["已丢失的素材库"]],
  [{ category: "plot", query: "rain" }, ["a"]],
  [{ domain: "skill", query: "短句" }, ["s"]],
])("the filter %j shows %j", (changes, titles) => {
  // Each case overrides parts of this filter; the one ticked key is that of the lost library.
  const filter = { domain: "material", category: "other", query: "", onlyTicked: false } as const;
  const shown = filterLibraries(GROUPS, new Set(["material:gone"]), { ...filter, ...changes });
  expect(shown.map(({ libraryTitle }) => libraryTitle)).toEqual(titles);
});
