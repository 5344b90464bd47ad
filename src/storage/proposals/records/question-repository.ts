import { validateQuestionResult } from "@/domain/agent/questions/fitting-answers";
import {
  type AgentQuestion,
  type AgentQuestionAnswer,
  agentQuestionAnswerSchema,
  agentQuestionSchema,
} from "@/domain/agent/questions/questions";
import type { QuestionCancelReason } from "@/domain/agent/state-port";
import { parse } from "@/domain/core/schema";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import {
  projectAgentQuestionPath,
  projectAgentQuestionsDirectory,
} from "@/storage/files/layout/project-paths";
import { mapConcurrently } from "@/storage/files/map-concurrently";
import { readValidatedJson } from "@/storage/files/validated-json";
import { type AgentRecordOptions, isSameRecord, listRecordNames } from "./record-files";

/** One file for each question set. It records that the author answered, not what. */
export class AgentQuestionRepository {
  constructor(private readonly options: AgentRecordOptions) {}

  /** Storing the same question again succeeds without a write. */
  async stage(record: AgentQuestion): Promise<AgentQuestion> {
    const question = parse(agentQuestionSchema, record);
    const { workspaceType, projectId, id } = question;
    return this.options.locks.runExclusive(projectId, async () => {
      if (await this.options.backend.exists(pathOf(question))) {
        const stored = await this.loadUnlocked(workspaceType, projectId, id);
        if (!isSameRecord(stored, question)) throw new Error("问题 ID 已存在但内容不同。");
        return stored;
      }
      if (question.status !== "pending") throw new Error("新问题必须处于 pending 状态。");
      return this.write(question);
    });
  }

  /**
   * The oldest first. Only the files of the wanted ones are opened. One that can't be read is left out,
   * since the proposals are loaded together with the questions, and must not vanish with it.
   */
  list(
    type: WorkspaceType,
    projectId: string,
    isWanted: (questionId: string) => boolean = () => true,
  ): Promise<readonly AgentQuestion[]> {
    return this.options.locks.runExclusive(projectId, async () => {
      const folder = projectAgentQuestionsDirectory(type, projectId);
      const names = await listRecordNames(this.options.backend, folder);
      const questions = await mapConcurrently(
        names.filter((name) => name.startsWith("question_") && isWanted(name)),
        (id) => this.loadUnlocked(type, projectId, id).catch(() => null),
      );
      return questions
        .filter((question) => question !== null)
        .toSorted((a, b) => a.createdAt.localeCompare(b.createdAt) || a.id.localeCompare(b.id));
    });
  }

  /** Delivering the same answer again succeeds without a write. */
  async answer(
    type: WorkspaceType,
    projectId: string,
    record: AgentQuestionAnswer,
  ): Promise<AgentQuestion> {
    const answer = parse(agentQuestionAnswerSchema, record);
    return this.options.locks.runExclusive(projectId, async () => {
      const question = await this.loadUnlocked(type, projectId, answer.questionSetId);
      if (question.answeredAt === answer.answeredAt) return question;
      if (question.status !== "pending") throw new Error("问题已结束，不能重复回答。");
      if (!validateQuestionResult(question, answer)) {
        throw new Error("问题回答不完整或选项不属于该问题。");
      }
      return this.write({ ...question, status: "answered", answeredAt: answer.answeredAt });
    });
  }

  cancel(
    type: WorkspaceType,
    projectId: string,
    questionId: string,
    reason: QuestionCancelReason,
  ): Promise<AgentQuestion> {
    return this.options.locks.runExclusive(projectId, async () => {
      const question = await this.loadUnlocked(type, projectId, questionId);
      if (question.status === "cancelled") return question;
      if (question.status === "answered" && reason !== "unrecoverable") {
        throw new Error("已回答的问题只能在运行时不可恢复时补偿取消。");
      }
      return this.write({ ...question, status: "cancelled", answeredAt: null });
    });
  }

  private async loadUnlocked(type: WorkspaceType, projectId: string, id: string) {
    const path = projectAgentQuestionPath(type, projectId, id);
    const question = await readValidatedJson(this.options.backend, path, agentQuestionSchema);
    if (pathOf(question) !== path) throw new Error("问题身份与作品不匹配。");
    return question;
  }

  private write(question: AgentQuestion): Promise<AgentQuestion> {
    return this.options.writer.writeJson(pathOf(question), question, agentQuestionSchema);
  }
}

function pathOf({ workspaceType, projectId, id }: AgentQuestion): string {
  return projectAgentQuestionPath(workspaceType, projectId, id);
}
