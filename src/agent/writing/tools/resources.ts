// The two tools that read a work's linked libraries, which all types of work share.
import { type Static, Type } from "typebox";
import { kilnStringEnum, textParameter } from "@/agent/toolkit/parameters";
import type { ToolIntentOf } from "@/domain/agent/workspace-port";
import type { MaterialKind } from "@/domain/catalog/kinds";
import { AGENT_MATERIAL_KINDS } from "@/domain/catalog/resource-bindings";
import { resourceRuntimeIdSchema } from "@/domain/catalog/resource-ids";
import { safeParse } from "@/domain/core/schema";
import { trimmedOrRefuse } from "./execution";

/**
 * Only `mode` is required. The schema does not tie the other fields to a mode;
 * `normalizeMaterialQuery` decides which of them count.
 */
export function materialQueryParameters(
  entryNameLimit: number,
  kinds: readonly MaterialKind[] = AGENT_MATERIAL_KINDS,
) {
  return Type.Object({
    mode: kilnStringEnum(["list", "search", "read"]),
    cursor: Type.Optional(Type.Integer({ minimum: 0 })),
    query: Type.Optional(textParameter(0, 300)),
    entry_id: Type.Optional(textParameter(1, 1200)),
    entry_name: Type.Optional(textParameter(0, entryNameLimit)),
    material_kind: Type.Optional(kilnStringEnum(kinds)),
  });
}
export type MaterialQueryArguments = Static<ReturnType<typeof materialQueryParameters>>;

export const loadSkillParameters = Type.Object({
  name: textParameter(
    1,
    240,
    "技能完整标题、条目标题短名、技能库名，或上下文列表中的标题（可省略末尾 [kind]）。多候选时需改用更具体名称。",
  ),
});
export type LoadSkillArguments = Static<typeof loadSkillParameters>;

export function normalizeMaterialQuery(
  args: MaterialQueryArguments,
): ToolIntentOf<"query_linked_material_entries"> {
  const { mode, cursor, query = "", material_kind: materialKind } = args;
  // Both references start as null, and a mode sets at most one of them. `cursor` is compared with
  // undefined because 0 is a valid position that a truth test would drop.
  const intent = {
    tool: "query_linked_material_entries",
    mode,
    query: null,
    runtimeId: null,
    ...(cursor !== undefined && { cursor }),
    ...(materialKind && { materialKind }),
  } as const;
  // A list ignores any query that came along, while a search without one goes on with an empty
  // string.
  if (mode === "list") return intent;
  if (mode === "search") return { ...intent, query };
  // `??` passes over absent fields only, so an empty `entry_name` still wins over `query`.
  const reference = args.entry_id ?? args.entry_name ?? query;
  // The prefix alone is not enough: `material:` with nothing after it fails the schema and is
  // passed on as a query, as a title would be.
  const isRuntimeId =
    reference.startsWith("material:") && safeParse(resourceRuntimeIdSchema, reference).success;
  return isRuntimeId ? { ...intent, runtimeId: reference } : { ...intent, query: reference };
}

export function normalizeLoadSkill({ name }: LoadSkillArguments): ToolIntentOf<"load_skill"> {
  return { tool: "load_skill", reference: trimmedOrRefuse(name, "name") };
}
