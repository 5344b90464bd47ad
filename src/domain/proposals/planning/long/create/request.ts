import type { AgentCreateIntent } from "@/domain/agent/tools/create-intents";
import type { LongCreateMeta } from "@/domain/agent/tools/long-vocabulary";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";

export type PublicCreateIntent = Extract<AgentCreateIntent, { readonly entity: "long_object" }>;

/** A call of the novel's create tool, as the planner of each kind receives it. */
export interface CreateRequest {
  readonly index: LongWorkspaceIndex;
  readonly id: string;
  /** The title of the document writes; the object's own title is in `meta`. */
  readonly title: string;
  readonly meta: LongCreateMeta;
  readonly content: string;
  readonly activeChapterId: string | null;
  readonly time: string;
}

export function required<Field extends keyof LongCreateMeta>(
  meta: LongCreateMeta,
  field: Field,
): NonNullable<LongCreateMeta[Field]> {
  const value = meta[field];
  if (!value) throw missingMeta(field);
  return value;
}

export function missingMeta(field: keyof LongCreateMeta): Error {
  return new Error(`创建该对象必须提供 meta.${field}。`);
}
