import { expect, it } from "vitest";
import { parse } from "@/domain/core/schema";
import { issuesOf } from "../../../tests/support/issues";
import { smallNovelManifest } from "../../../tests/support/works/small-novel-manifest";
import { LongProjectManifestSchema } from "./long-manifest";

const manifest = smallNovelManifest();

it("a novel keeps the stages of every linked library, whatever its id", () => {
  const stored = JSON.stringify({
    ...manifest,
    linkedResourceStageScopes: { materials: {}, skills: { skilllib_1: ["draft"] } },
  }).replace(
    '"materials":{}',
    '"materials":{"__proto__":["draft"],"constructor":["plot_design"]," lib ":["draft"]}',
  );
  const { linkedResourceStageScopes } = parse(LongProjectManifestSchema, JSON.parse(stored));
  expect(JSON.stringify(linkedResourceStageScopes)).toBe(
    '{"materials":{"__proto__":["draft"],"constructor":["plot_design"],"lib":["draft"]},"skills":{"skilllib_1":["draft"]}}',
  );
});

it("unknown kinds of libraries are dropped, unknown fields of the manifest are not", () => {
  const kinds = { ...manifest.linkedSkillIdsByKind, general: [" lib "], rhythm: ["lib"] };
  const parsed = parse(LongProjectManifestSchema, { ...manifest, linkedSkillIdsByKind: kinds });
  expect(parsed.linkedSkillIdsByKind).toEqual({ general: ["lib"], plot: [], style: [], other: [] });
  expect(issuesOf(LongProjectManifestSchema, { ...manifest, rhythm: 1 })).toHaveLength(1);
});

it.each<[changes: object, issues: readonly string[]]>([
  [
    { workspaceIndexFile: { ...manifest.workspaceIndexFile, id: "file_other" } },
    ["workspaceIndexFile.id: Invalid workspace index file id."],
  ],
  [
    { workspaceIndexFile: { ...manifest.workspaceIndexFile, path: "long/other.json" } },
    ["workspaceIndexFile.path: Invalid workspace index path."],
  ],
  [
    { linkedSkillIdsByKind: { ...manifest.linkedSkillIdsByKind, plot: ["lib", "lib "] } },
    ["linkedSkillIdsByKind.plot: Linked library ids must be unique."],
  ],
  [
    { linkedResourceStageScopes: { materials: { lib: ["draft", "draft"] }, skills: {} } },
    ["linkedResourceStageScopes.materials.0.1: Stage scopes must be unique."],
  ],
])("what contradicts itself is refused (%#)", (changes, issues) => {
  expect(issuesOf(LongProjectManifestSchema, { ...manifest, ...changes })).toEqual(issues);
});
