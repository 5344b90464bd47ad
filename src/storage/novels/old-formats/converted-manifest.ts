import { agentResourceBindingsSchema } from "@/domain/catalog/resource-bindings";
import { parse } from "@/domain/core/schema";
import { LONG_WORKSPACE_INDEX_FILE_ID } from "@/domain/novels/files/long-files";
import {
  emptyLongResourceBindings,
  type LongProjectManifest,
  LongProjectManifestSchema,
} from "@/domain/novels/long-manifest";
import type { OldManifest } from "./old-manifest";

/** An old novel kept its library bindings in a separate file, which may be missing (null). */
export function convertedManifest(
  old: OldManifest,
  storedBindings: unknown,
  updatedAt: string,
): LongProjectManifest {
  return parse(LongProjectManifestSchema, {
    ...old,
    ...(storedBindings === null
      ? emptyLongResourceBindings()
      : linkedLibraries(old.id, storedBindings)),
    // Sync requires the manifest and the index to have the same time.
    updatedAt,
    workspaceIndexFile: { ...old.workspaceIndexFile, id: LONG_WORKSPACE_INDEX_FILE_ID, updatedAt },
  });
}

function linkedLibraries(novelId: string, storedBindings: unknown) {
  const { projectId, workspaceType, linkedMaterialIdsByKind, linkedSkillIdsByKind } = parse(
    agentResourceBindingsSchema,
    storedBindings,
  );
  if (projectId !== novelId || workspaceType !== "long") {
    throw new Error("旧版长篇资源绑定身份不一致。");
  }
  return { linkedMaterialIdsByKind, linkedSkillIdsByKind };
}
