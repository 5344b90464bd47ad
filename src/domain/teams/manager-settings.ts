import * as v from "valibot";
import { trimmedTextSchema } from "@/domain/core/field-schemas";
import type { RecordOf } from "@/domain/core/schema";

export const LIBRARY_MANAGER_DESCRIPTION_MAX_LENGTH = 1000;

const managerSchema = v.strictObject({
  // Tells the writing agent when to call the manager.
  description: trimmedTextSchema(1, LIBRARY_MANAGER_DESCRIPTION_MAX_LENGTH),
  enabled: v.boolean(),
});

/** The two built-in subagents that manage a work's bound libraries. */
export const libraryManagerSettingsSchema = v.strictObject({
  skill: managerSchema,
  material: managerSchema,
});
export type LibraryManagerSettings = RecordOf<typeof libraryManagerSettingsSchema>;

/** The file that held these settings before the team catalog did. */
export const libraryManagerSettingsFileSchema = v.strictObject({
  schemaVersion: v.literal(1),
  settings: libraryManagerSettingsSchema,
});

export function defaultLibraryManagerSettings(): LibraryManagerSettings {
  return {
    skill: {
      description:
        "仅当用户主动要求或明确确认在当前作品绑定的技能库中创建、记录、优化或编辑内容时调用。普通创作、查询、引用和使用技能不触发。",
      enabled: true,
    },
    material: {
      description:
        "仅当用户主动要求或明确确认在当前作品绑定的素材库中创建、记录、优化或编辑内容时调用。普通创作、查询、引用和使用技能不触发。",
      enabled: true,
    },
  };
}
