import { composeApp } from "@/application/compose";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { serializeJson } from "@/domain/core/text/json-text";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { MemoryDisk } from "@/platform/memory/files";
import { memoryPlatform } from "@/platform/memory/platform";
import { projectAgentProposalPath } from "@/storage/files/layout/project-paths";
import { faultyFiles } from "../tests/support/disk/faults";
import { newStory } from "../tests/support/storage/books";
import { appStorageOn } from "../tests/support/storage/workspace";
import { sectionEditProposal } from "../tests/support/works/proposals";
import type { Bench } from "./run";

const NOW = "2026-12-17T16:00:31.123Z";

function messagesOf(session: number): readonly ChatMessage[] {
  return Array.from({ length: 12 }, (_, at) => ({
    id: `message_${session}_${at}`,
    role: at % 2 === 0 ? "user" : "assistant",
    content: `${session}.${at} ${"她推开门，雨还没有停。".repeat(at % 2 === 0 ? 3 : 200)}`,
    status: "complete",
    createdAt: NOW,
    proposalIds: [],
  }));
}

function waitingProposal(projectId: string, id: string, assistantMessageId: string): AgentProposal {
  const proposal = sectionEditProposal({ id, assistantMessageId, projectId });
  const batch = proposal.bookOperationBatch;
  return { ...proposal, ...(batch && { bookOperationBatch: { ...batch, projectId } }) };
}

/** A device with a short story, which has this many earlier conversations, each with a waiting proposal. */
async function deviceWith(earlier: number): Promise<MemoryDisk> {
  const disk = new MemoryDisk();
  const device = memoryPlatform({ disk });
  await device.claimWorkspace();
  const { workspace, documents, files } = appStorageOn(device);
  await workspace.bootstrap();
  const { conversation, workspace: view } = await workspace.createProject(newStory());
  const history = Array.from({ length: earlier }, (_, at) => ({
    ...{ id: `session_${at}`, selectedModelId: "", createdAt: NOW, updatedAt: NOW },
    messages: messagesOf(at),
  }));
  const chats = { ...conversation, messages: messagesOf(earlier), history };
  const projectId = view?.activeDocument.projectId ?? "";
  await documents.saveConversation(projectId, chats);
  for (const { id } of history) {
    const proposal = waitingProposal(projectId, `proposal_${id}`, `message_${id}_1`);
    const path = projectAgentProposalPath("short", projectId, proposal.id);
    await files.writer.write(path, serializeJson(proposal));
  }
  return disk.afterPowerCut();
}

/** What the author waits for at each start: it must not grow with the chats of the past. */
const startWithOldChats: Bench = async (compare) => {
  const [old, young] = [await deviceWith(300), await deviceWith(0)];
  async function start(disk: MemoryDisk) {
    const device = memoryPlatform({ disk: disk.afterPowerCut() });
    const files = faultyFiles(device.files);
    const app = composeApp({ ...device, files });
    const begun = performance.now();
    await app.getState().initialize();
    const ms = performance.now() - begun;
    if (app.getState().phase !== "ready") throw new Error("The app did not start.");
    return { ms, reads: files.calls.filter((call) => call.startsWith("readText")).length };
  }
  await compare({
    what: "start the app",
    ours: ["with 300 earlier conversations", async () => (await start(old)).ms],
    beside: ["with none", async () => (await start(young)).ms],
  });
  await compare({
    what: "files that it reads (a number, not ms)",
    ours: ["with 300 earlier conversations", async () => (await start(old)).reads],
    beside: ["with none", async () => (await start(young)).reads],
  });
};

export default startWithOldChats;
