/*
 * Ties a package to one format name and version, and checks the team in it with the same schema
 * that the catalog uses for its teams.
 */
import * as v from "valibot";
import { workspaceTimestampSchema } from "@/domain/core/field-schemas";
import { AgentTeamProfileSchema } from "./profile";

export const AGENT_TEAM_PACKAGE_FORMAT = "quillmere-agent-team";
export const AGENT_TEAM_PACKAGE_VERSION = 1;

/** The JSON inside a team package. */
export const AgentTeamPackageManifestSchema = v.strictObject({
  format: v.literal(AGENT_TEAM_PACKAGE_FORMAT),
  version: v.literal(AGENT_TEAM_PACKAGE_VERSION),
  exportedAt: workspaceTimestampSchema,
  team: AgentTeamProfileSchema,
});
