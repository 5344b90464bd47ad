/*
 * Accepts either kind of team settings, with `workspaceType` choosing the schema.
 */
import * as v from "valibot";
import { AgentTeamSettingsSchema, ScriptAgentTeamSettingsSchema } from "@/domain/teams/profile";

export const WorkspaceAgentTeamSettingsSchema = v.variant("workspaceType", [
  AgentTeamSettingsSchema,
  ScriptAgentTeamSettingsSchema,
]);
