import {
  AGENT_TEAM_MARKETPLACE_TEAM_MAX_BYTES,
  type AgentTeamMarketplaceDetail,
  type AgentTeamMarketplaceInstallResult,
  type AgentTeamMarketplacePublishInput,
  AgentTeamMarketplacePublishInputSchema,
  type AgentTeamMarketplaceTarget,
  type AgentTeamMarketplaceUpdateInput,
  AgentTeamMarketplaceUpdateInputSchema,
  type AgentTeamUpload,
} from "@/domain/community/plaza/records";
import {
  agentTeamMemberCount,
  withInheritedSubagentModels,
} from "@/domain/community/plaza/shared-team";
import { QuillmereError } from "@/domain/core/app-error";
import { type Schema, safeParse } from "@/domain/core/schema";
import { utf8Encode } from "@/domain/core/sha256";
import { textStart } from "@/domain/core/text/cut-text";
import { availableAgentTeamName } from "@/domain/teams/catalog";
import {
  AGENT_TEAM_PROFILE_NAME_MAX_LENGTH,
  type AgentTeamProfile,
  AgentTeamProfileSchema,
  withFollowedWebSearch,
} from "@/domain/teams/profile";
import type { FileAgentTeamRepository } from "@/storage/teams/repository";
import type { HttpAgentTeamMarketplaceGateway } from "./gateway";

/** What needs both the plaza and the local teams. */
export class AgentTeamMarketplaceService {
  constructor(
    readonly remote: HttpAgentTeamMarketplaceGateway,
    private readonly repository: FileAgentTeamRepository,
    private readonly options: { createId(): string; now(): string },
  ) {}

  /** Also switches the team's display on. When only that fails, the team is published all the same. */
  async publish(
    input: AgentTeamMarketplacePublishInput,
    signal?: AbortSignal,
  ): Promise<AgentTeamMarketplaceDetail> {
    const upload = await this.upload(checked(AgentTeamMarketplacePublishInputSchema, input));
    const detail = await this.remote.publish(upload, signal);
    if (detail.enabled) return detail;
    return this.remote.setEnabled({ id: detail.id, enabled: true }, signal).then(
      (summary) => ({ ...detail, ...summary }),
      () => detail,
    );
  }

  async update(
    input: AgentTeamMarketplaceUpdateInput,
    signal?: AbortSignal,
  ): Promise<AgentTeamMarketplaceDetail> {
    const update = checked(AgentTeamMarketplaceUpdateInputSchema, input);
    return this.remote.update(update.id, await this.upload(update), signal);
  }

  async install(
    target: AgentTeamMarketplaceTarget,
    signal?: AbortSignal,
  ): Promise<AgentTeamMarketplaceInstallResult> {
    const detail = await this.remote.detail(target, false, signal);
    if (detail.status !== "published" || !detail.enabled) {
      throw refusal("该团队尚未在广场公开，暂时不能安装。");
    }
    if (signal?.aborted) throw refusal("安装已取消。");
    const teamId = this.options.createId();
    const catalog = await this.repository.update((stored) => ({
      ...stored,
      teams: [...stored.teams, this.newTeam(teamId, detail, stored.teams)],
    }));
    const team = catalog.teams.find(({ id }) => id === teamId);
    if (!team)
      throw new QuillmereError("storage", "团队安装结果无法确认，请返回智能体团队页面核对。");
    const downloadCounted = await this.remote.countDownload({ id: detail.id }).then(
      () => true,
      () => false, // the install stands all the same
    );
    return { teamId, teamName: team.name, catalog, downloadCounted };
  }

  private async upload(input: AgentTeamMarketplacePublishInput): Promise<AgentTeamUpload> {
    const profile = (await this.repository.load()).teams.find(({ id }) => id === input.teamId);
    if (!profile) throw refusal("本地团队不存在或已被删除，请重新选择。");
    const team = withInheritedSubagentModels(profile.settings);
    if (agentTeamMemberCount(team) === 0) throw refusal("团队还没有子智能体，添加成员后再发布。");
    if (utf8Encode(JSON.stringify(team)).length > AGENT_TEAM_MARKETPLACE_TEAM_MAX_BYTES) {
      throw refusal("团队配置超过 1 MB，精简成员提示词后再发布。");
    }
    const { title, overview } = input;
    return { title, overview, workspaceType: profile.workspaceType, team };
  }

  private newTeam(
    id: string,
    { id: teamId, version, title, workspaceType, team }: AgentTeamMarketplaceDetail,
    teams: readonly AgentTeamProfile[],
  ): AgentTeamProfile {
    const installed = teams.find(
      ({ marketplaceSource: source }) => source?.teamId === teamId && source.version === version,
    );
    if (installed) throw refusal(`该版本已安装为「${installed.name}」。`);
    const profile = safeParse(AgentTeamProfileSchema, {
      id,
      name: availableAgentTeamName(
        teams,
        textStart(title, AGENT_TEAM_PROFILE_NAME_MAX_LENGTH).trim(),
      ),
      workspaceType,
      settings: withInheritedSubagentModels(team),
      marketplaceSource: { teamId, version, installedAt: this.options.now() },
    });
    if (!profile.success) throw refusal("该团队配置无法在本机安装，请更新应用后重试。");
    return withFollowedWebSearch(profile.output);
  }
}

function checked<T>(schema: Schema<T>, input: unknown): T {
  const result = safeParse(schema, input);
  if (!result.success) throw refusal("请选择本地团队并填写广场名称，简介不超过 2000 字。");
  return result.output;
}

function refusal(message: string): QuillmereError {
  return new QuillmereError("configuration", message);
}
