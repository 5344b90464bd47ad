/*
 * Wires the writing agent to the stored works, the configured models, web search and the teams.
 * `composeProposals` supplies the state and workspace ports, and the model session is built before
 * the service that runs on it. The session and the teams receive the same keys and usage ledger,
 * as the ledger's file has no lock beyond its own queue. The parts that callers need are returned
 * beside the agent.
 */
import { createSpawnSubagentTool } from "@/agent/team/spawn/tool";
import { AgentQuestionBrokerV1 } from "@/agent/writing/questions/broker";
import { WritingAgentServiceV1 } from "@/agent/writing/service";
import type { WebSearchPort } from "@/agent/writing/session/services";
import { createKilnMobileAgentSession } from "@/agent/writing/session/session";
import type { Platform } from "@/platform/platform";
import { PlatformPromptAttachments } from "@/services/import/prompt-attachments";
import type { ModelAccess } from "./compose-models";
import { composeProposals } from "./compose-proposals";
import type { AppStorage } from "./compose-storage";
import { composeTeams } from "./compose-teams";
import {
  type AgentExecutionHost,
  createForegroundExecutionHost,
  createHeadlessExecutionHost,
} from "./runs/execution/host";

/** Builds the writing agent over the works and the configured models. */
export function composeAgent(
  platform: Platform,
  storage: AppStorage,
  { keys, modelUsage }: ModelAccess,
  webSearch: WebSearchPort,
) {
  const { agentState, resourceState, workspacePort } = composeProposals(storage);
  const attachments = new PlatformPromptAttachments(platform);
  // The session and the caller share this broker, so both sides work with the same questions.
  const questions = new AgentQuestionBrokerV1(agentState);
  const session = createKilnMobileAgentSession(keys, {
    platform,
    usage: modelUsage,
    attachments,
    webSearch,
    questions,
    createSpawnSubagentTool,
  });
  const agentTeams = composeTeams(platform, storage, { keys, modelUsage });
  const agent = new WritingAgentServiceV1(session, {
    workspacePort,
    libraryManagement: {
      resources: resourceState,
      libraries: storage.libraryManagement,
      now: storage.files.now,
    },
    agentTeams,
    clock: platform.clock,
  });
  return {
    attachments,
    agent,
    agentTeams,
    agentState,
    resourceState,
    questions,
    executionHost: createPlatformAgentExecutionHost(platform),
  };
}

/**
 * Picks the host by what the platform offers: without `backgroundExecution`, runs get the
 * foreground host.
 */
function createPlatformAgentExecutionHost({ backgroundExecution }: Platform): AgentExecutionHost {
  return backgroundExecution
    ? createHeadlessExecutionHost(backgroundExecution)
    : createForegroundExecutionHost();
}
