/*
 * Builds the tools an agent uses on a short story or script and connects them to the executor. A
 * change goes through the same steps whatever its kind: the arguments become an intent or are
 * refused, the executor runs the intent, and the shared state is updated if a proposal came back.
 * Later calls are checked against that state, so they see what the run has proposed so far.
 * Reading the workspace directory is answered from the state alone, without the executor.
 */
import type { AgentTool } from "@/agent/loop/tool";
import type { WritingAgentToolExecutor } from "@/agent/writing/gateway/tool-executor";
import {
  AUTO_APPROVE_PROPOSAL_SUBMITTED,
  PROPOSAL_WAITS_FOR_AUTHOR,
} from "@/agent/writing/prompts/approval";
import { joinPresent } from "@/agent/writing/prompts/lines";
import {
  executableTool,
  executeIntent,
  type IntentOutcome,
  refuse,
  type ToolCall,
  type ToolRunContext,
  trimmedOrRefuse,
  type WritingToolHost,
} from "@/agent/writing/tools/execution";
import { questionHandler } from "@/agent/writing/tools/question";
import {
  type LoadSkillArguments,
  type MaterialQueryArguments,
  normalizeLoadSkill,
  normalizeMaterialQuery,
} from "@/agent/writing/tools/resources";
import { writingAgentProfileForWorkspace } from "@/domain/agent/profiles";
import { formatBookReadResult } from "@/domain/agent/reads/book";
import {
  appendWritingContentCounts,
  proposalContentTargets,
} from "@/domain/agent/tools/content-counts";
import type { WritingAgentToolIntent } from "@/domain/agent/tools/intents";
import type { WritingAgentToolResult } from "@/domain/agent/tools/results";
import {
  type BookCreateArguments,
  type BookDeleteArguments,
  type BookEditArguments,
  type BookReadArguments,
  createKilnBookToolContracts,
} from "./contracts";
import { renderBookWorkspaceDirectory } from "./directory";
import { bookCreateIntent, bookDeleteIntent, bookEditIntent } from "./intents";
import {
  applyCreatedState,
  applyDeletedState,
  applyEditedState,
  type BookScope,
  type BookToolState,
  resolveBookTarget,
  sectionNoun,
} from "./state";

/**
 * The label before the new id in the answer to a creation. The model needs that id to address the
 * object in later calls.
 */
const CREATED_ID_KEYS = {
  character: "item_id",
  plot_stage: "stage_id",
  draft_section: "section_id",
};

/**
 * Takes in the punctuation around the phrase, so that no stray comma or full stop is left when the
 * outcome replaces it. Without a g flag, test keeps no position between calls.
 */
const AWAITING_REVIEW = /，?等待用户审阅。?/;

/** All tools for a short story or script. */
export function createKilnBookWritingAgentTools(
  run: ToolRunContext,
  workspaceType: BookScope["workspaceType"],
  executor: WritingAgentToolExecutor,
  host: WritingToolHost,
  state: BookToolState,
): AgentTool[] {
  // Holds the state object itself, not a copy. The apply functions replace the lists on that
  // object, so each handler finds the current ones here.
  const scope = { runId: run.runId, workspaceType, state };
  const execute = (intent: WritingAgentToolIntent, call: ToolCall) =>
    executeIntent(intent, call, executor, host);

  async function read(args: BookReadArguments, call: ToolCall) {
    const { kind, include_all_sections: includeAllSections = false } = args;
    if (kind === "workspace") return readDirectory(args, scope);
    const target = resolveBookTarget({ ...args, kind }, "read", scope);
    if (includeAllSections && kind !== "draft") {
      refuse("include_all_sections=true 仅用于 kind=draft、id=draft；读取单个对象时请省略。");
    }
    const { content, details } = await execute({ tool: "read", target, includeAllSections }, call);
    return { content: formatBookReadResult(target, content, details), details };
  }

  async function create(args: BookCreateArguments, call: ToolCall) {
    const intent = bookCreateIntent(args, call.id, scope);
    const outcome = await execute(intent, call);
    // Waits for the executor's result, so a change that was turned down never shows up in the
    // directory. The entry gets the same provisional id as the answer below, which lets the model
    // write to the object or rename it at once.
    if (outcome.proposal) applyCreatedState(state, intent);
    const idLine = `${CREATED_ID_KEYS[args.kind]}=${intent.provisionalId}`;
    return changeResult(outcome, intent.summary, idLine);
  }

  async function edit(args: BookEditArguments, call: ToolCall) {
    const intent = bookEditIntent(args, scope);
    const outcome = await execute(intent, call);
    if (outcome.proposal) applyEditedState(state, intent);
    return changeResult(outcome, intent.summary);
  }

  async function remove(args: BookDeleteArguments, call: ToolCall) {
    const intent = bookDeleteIntent(args, scope);
    // Runs after the intent is built, so an unknown id is refused first. The count includes this
    // run's proposals: of two sections, one can be deleted and the other stays. The answer is an
    // ordinary result, not a refusal.
    if (args.kind === "draft_section" && state.draftSections.length <= 1) {
      return plainAnswer(`未删除：正文至少需要保留一个${sectionNoun(scope)}。`);
    }
    const outcome = await execute(intent, call);
    if (outcome.proposal) applyDeletedState(state, intent.target);
    return changeResult(outcome, intent.summary);
  }

  /** Without a proposal the executor has refused the change, and its own text says why. */
  function changeResult(
    { content, details, proposal }: IntentOutcome,
    summary: string,
    idLine?: string,
  ): WritingAgentToolResult {
    if (!proposal) return { content, details };
    const { requiresManualApproval, warnings } = proposal.impactPreview;
    // Used only under automatic approval. Even then a proposal may need the author's consent, and
    // the model must not be told that it went through.
    const outcome = requiresManualApproval
      ? PROPOSAL_WAITS_FOR_AUTHOR
      : AUTO_APPROVE_PROPOSAL_SUBMITTED;
    const isAutomatic = run.runSettings.approvalMode === "auto";
    const text = joinPresent([
      isAutomatic ? withOutcome(summary, outcome) : summary,
      idLine,
      ...warnings.map((warning) => `注意：${warning}`),
    ]);
    // The word counts come from what the proposal would write, not from the arguments of the call.
    const written = proposalContentTargets(proposal.documentWrites);
    return { content: appendWritingContentCounts(text, written), details };
  }

  const { materialKinds } = writingAgentProfileForWorkspace(workspaceType).maximumResourceScope;
  // Read once, when the tools are built. That holds for the whole run because the format is
  // readonly in the state, unlike the lists.
  const { characterFormat } = state;
  const contracts = createKilnBookToolContracts({ workspaceType, characterFormat, materialKinds });
  return [
    executableTool(contracts.read, read),
    executableTool(contracts.create, create),
    executableTool(contracts.edit, edit),
    executableTool(contracts.delete, remove),
    executableTool(contracts.queryMaterials, (args: MaterialQueryArguments, call) =>
      execute(normalizeMaterialQuery(args), call),
    ),
    executableTool(contracts.loadSkill, (args: LoadSkillArguments, call) =>
      execute(normalizeLoadSkill(args), call),
    ),
    executableTool(contracts.askUser, questionHandler(run, host)),
  ];
}

/**
 * Needs the id workspace, with surrounding spaces allowed, and refuses options that only make
 * sense for texts.
 */
function readDirectory(args: BookReadArguments, { state }: BookScope): WritingAgentToolResult {
  if (trimmedOrRefuse(args.id, "id") !== "workspace") {
    refuse("作品对象目录的稳定 id 固定为 workspace。");
  }
  if (args.document || args.include_all_sections) {
    refuse("作品对象目录不接受 document 或 include_all_sections=true。");
  }
  return plainAnswer(renderBookWorkspaceDirectory(state));
}

function plainAnswer(content: string): WritingAgentToolResult {
  return { content, details: { schemaVersion: 1, kind: "none" } };
}

/**
 * Puts the outcome where the summary asks to wait, or appends it. 已新建，等待用户审阅。 becomes 已新建， plus
 * the outcome, and 开篇。 becomes 开篇； plus the outcome; dropping the closing mark avoids doubled
 * punctuation.
 */
function withOutcome(summary: string, outcome: string): string {
  return AWAITING_REVIEW.test(summary)
    ? summary.replace(AWAITING_REVIEW, `，${outcome}`)
    : `${summary.replace(/[。；]$/, "")}；${outcome}`;
}
