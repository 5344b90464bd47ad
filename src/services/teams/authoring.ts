/*
 * Turns a request for a new team member into a draft: it looks up the team and the model, reads
 * the chosen skills, checks the collected context against a schema and hands it to the runner.
 * Both lookups and the count check come first, so a stale request fails before any skill is read.
 * The signal is checked between the slow steps and passed on to the runner, and progress goes out
 * through the callback.
 */
import type { SubagentAuthoringRunner } from "@/agent/team/authoring/runner";
import type { LibraryManagementRepository } from "@/domain/catalog/library/management";
import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import { textStart } from "@/domain/core/text/cut-text";
import type { CustomModelConfig } from "@/domain/models/settings";
import {
  assertDraftNotStopped,
  type ReportDraftProgress,
  SUBAGENT_AUTHORING_MAX_SKILLS,
  SUBAGENT_AUTHORING_SKILL_BODY_MAX_LENGTH,
  type SubagentAuthoringDraft,
  SubagentAuthoringRuntimeContextSchema,
  type SubagentAuthoringSkillSnapshot,
  type SubagentDraftRequest,
} from "@/domain/teams/authoring";
import { teamMembers } from "@/domain/teams/profile";
import type { FileAgentTeamRepository } from "@/storage/teams/repository";

interface AuthoringOptions {
  readonly teams: Pick<FileAgentTeamRepository, "load">;
  readonly libraries: Pick<LibraryManagementRepository, "loadDocument">;
  readonly runner: SubagentAuthoringRunner;
  /** The selectable models. */
  loadModels(): Promise<readonly CustomModelConfig[]>;
}

/**
 * Keyed by a team's `workspaceType`, so a new type needs a label here.
 */
const PARENT_AGENT_LABELS = { short: "短篇创作", script: "剧本创作", long: "长篇创作" } as const;

/** Drafts a member from skills. The author reviews the draft; nothing is stored here. */
export class AgentTeamAuthoringService {
  constructor(private readonly options: AuthoringOptions) {}

  async generate(
    request: SubagentDraftRequest,
    signal: AbortSignal,
    onProgress: ReportDraftProgress,
  ): Promise<SubagentAuthoringDraft> {
    // `loadModels` is called apart from its object, so an implementation can't rely on `this`.
    const { teams, loadModels, runner } = this.options;
    const team = (await teams.load()).teams.find(({ id }) => id === request.teamId);
    const model = (await loadModels()).find(({ id }) => id === request.modelId);
    if (!team || !model) {
      throw new QuillmereError("configuration", "团队或模型已不存在，请刷新后重试。");
    }
    // The message spells out the range, so it has to change together with the constant.
    if (request.skills.length < 1 || request.skills.length > SUBAGENT_AUTHORING_MAX_SKILLS) {
      throw new QuillmereError("configuration", "请选择 1 到 4 项技能。");
    }
    onProgress("正在读取已选技能正文…");
    const context = parse(SubagentAuthoringRuntimeContextSchema, {
      parentAgentId: team.workspaceType,
      parentAgentLabel: PARENT_AGENT_LABELS[team.workspaceType],
      outputMode: request.outputMode,
      skills: await this.readSkills(request, signal),
      existingSubagentNames: teamMembers(team).map(({ name }) => name),
    });
    // `readSkills` checks before each document, so a stop during the last one is noticed only
    // here.
    assertDraftNotStopped(signal);
    return runner.run(context, model, signal, onProgress);
  }

  private async readSkills({ skills }: SubagentDraftRequest, signal: AbortSignal) {
    const snapshots: SubagentAuthoringSkillSnapshot[] = [];
    // Read one after another, which keeps the order of the request and lets a stop take effect
    // between two documents.
    for (const { libraryId, entryId } of skills) {
      assertDraftNotStopped(signal);
      const { title, libraryTitle, content } = await this.options.libraries.loadDocument({
        domain: "skill",
        libraryId,
        entryId,
      });
      // A long skill is cut to its beginning and not refused.
      const body = textStart(content, SUBAGENT_AUTHORING_SKILL_BODY_MAX_LENGTH);
      // An entry is identified together with its library: entry "b" of library "a" becomes "a:b".
      snapshots.push({
        id: `${libraryId}:${entryId}`,
        libraryId,
        entryId,
        title,
        libraryTitle,
        body,
      });
    }
    return snapshots;
  }
}
