// Agent teams as the plaza shares them.
import * as v from "valibot";
import {
  communityIdSchema,
  listedFields,
  listFilterFields,
  pageSchema,
  publicationFields,
} from "@/domain/community/fields";
import { trimmedTextSchema, wholeNumberSchema } from "@/domain/core/field-schemas";
import { type RecordOf, rules } from "@/domain/core/schema";
import { type WorkspaceType, workspaceTypeSchema } from "@/domain/core/workspace-records";
import { AgentTeamCatalogSnapshotSchema } from "@/domain/teams/catalog";
import {
  AgentTeamProfileIdSchema,
  AgentTeamProfileNameSchema,
  AgentTeamSettingsSchema,
  LongAgentTeamSettingsSchema,
  ScriptAgentTeamSettingsSchema,
} from "@/domain/teams/profile";

/** Of the configuration's JSON text in UTF-8. */
export const AGENT_TEAM_MARKETPLACE_TEAM_MAX_BYTES = 1_048_576;
export const AGENT_TEAM_MARKETPLACE_OVERVIEW_MAX_LENGTH = 2000;

/**
 * The variant picks the schema by workspaceType, so a team is checked against the settings of its
 * own type. A new workspace type needs an option here before its teams pass.
 */
export const AgentTeamMarketplaceSettingsSchema = v.variant("workspaceType", [
  AgentTeamSettingsSchema,
  ScriptAgentTeamSettingsSchema,
  LongAgentTeamSettingsSchema,
]);
export type AgentTeamMarketplaceSettings = RecordOf<typeof AgentTeamMarketplaceSettingsSchema>;

/**
 * The workspace type may be left out, but a key beyond these fields is refused, as in the other
 * strict objects here.
 */
export const AgentTeamMarketplaceListFilterSchema = v.strictObject({
  ...listFilterFields,
  workspaceType: v.optional(workspaceTypeSchema),
});
export type AgentTeamMarketplaceListFilter = RecordOf<typeof AgentTeamMarketplaceListFilterSchema>;

/**
 * The detail schema spreads these entries and the page schema wraps the whole, so a field added
 * here becomes part of both.
 */
export const AgentTeamMarketplaceSummarySchema = v.strictObject({
  ...publicationFields,
  ...listedFields,
  workspaceType: workspaceTypeSchema,
  memberCount: wholeNumberSchema(0),
});
export type AgentTeamMarketplaceSummary = RecordOf<typeof AgentTeamMarketplaceSummarySchema>;

export const AgentTeamMarketplacePageSchema = pageSchema(AgentTeamMarketplaceSummarySchema);
export type AgentTeamMarketplacePage = RecordOf<typeof AgentTeamMarketplacePageSchema>;

/**
 * Spreading the entries takes over the summary's fields alone. A rule piped onto the summary would
 * not reach the detail and would have to be repeated here.
 */
export const AgentTeamMarketplaceDetailSchema = v.pipe(
  v.strictObject({
    ...AgentTeamMarketplaceSummarySchema.entries,
    team: AgentTeamMarketplaceSettingsSchema,
  }),
  rules(({ team, workspaceType }, report) => {
    // The type stands twice, on the record and inside the team, where it selects the variant. Each
    // copy can be valid by itself while the two differ, so they are compared here.
    if (team.workspaceType !== workspaceType) {
      report(["team", "workspaceType"], "团队配置类型与广场记录不一致。");
    }
  }),
);
export type AgentTeamMarketplaceDetail = RecordOf<typeof AgentTeamMarketplaceDetailSchema>;

export const AgentTeamMarketplaceTargetSchema = v.strictObject({ id: communityIdSchema });
export type AgentTeamMarketplaceTarget = RecordOf<typeof AgentTeamMarketplaceTargetSchema>;

/**
 * Carries the id of the team and not its settings, so whoever handles the input has to look them
 * up. The title obeys the rules for a team's name, and the overview may be empty.
 */
export const AgentTeamMarketplacePublishInputSchema = v.strictObject({
  /** The local team. */
  teamId: AgentTeamProfileIdSchema,
  title: AgentTeamProfileNameSchema,
  overview: trimmedTextSchema(0, AGENT_TEAM_MARKETPLACE_OVERVIEW_MAX_LENGTH),
});
export type AgentTeamMarketplacePublishInput = RecordOf<
  typeof AgentTeamMarketplacePublishInputSchema
>;

/**
 * Two ids of different kinds: id is a community id, teamId that of the local team. Title and
 * overview are required again, so an update can't leave one out to keep it.
 */
export const AgentTeamMarketplaceUpdateInputSchema = v.strictObject({
  ...AgentTeamMarketplacePublishInputSchema.entries,
  id: communityIdSchema,
});
export type AgentTeamMarketplaceUpdateInput = RecordOf<
  typeof AgentTeamMarketplaceUpdateInputSchema
>;

/**
 * Holds the wanted state and not a toggle, so sending the same input twice asks for the same
 * result. The like input works the same way.
 */
export const AgentTeamMarketplaceSetEnabledInputSchema = v.strictObject({
  id: communityIdSchema,
  enabled: v.boolean(),
});
export type AgentTeamMarketplaceSetEnabledInput = RecordOf<
  typeof AgentTeamMarketplaceSetEnabledInputSchema
>;

export const AgentTeamMarketplaceLikeInputSchema = v.strictObject({
  id: communityIdSchema,
  liked: v.boolean(),
});
export type AgentTeamMarketplaceLikeInput = RecordOf<typeof AgentTeamMarketplaceLikeInputSchema>;

/**
 * Not exported: other modules get the type derived from it. The download flag is a field of its
 * own, so a result can name its team and still carry false.
 */
const AgentTeamMarketplaceInstallResultSchema = v.strictObject({
  teamId: AgentTeamProfileIdSchema,
  teamName: AgentTeamProfileNameSchema,
  catalog: AgentTeamCatalogSnapshotSchema,
  downloadCounted: v.boolean(),
});
export type AgentTeamMarketplaceInstallResult = RecordOf<
  typeof AgentTeamMarketplaceInstallResultSchema
>;

/**
 * A plain type with no schema, so nothing is checked at run time. It also lets workspaceType
 * differ from the team's own, a pair that the detail schema refuses; take both from the same
 * settings.
 */
export interface AgentTeamUpload {
  readonly title: string;
  readonly overview: string;
  readonly workspaceType: WorkspaceType;
  readonly team: AgentTeamMarketplaceSettings;
}
