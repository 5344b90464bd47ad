/*
 * Gives writing agents their view of a work through one port. Context building, staging,
 * candidates, linked materials and skills are handed on to collaborators, while reading, listing,
 * capabilities and withdrawn proposals are shaped here. A read is first checked against the work's
 * type, then goes either to the target reader or to a directory of the draft that shows character
 * counts in place of texts. One set of loaded works is shared with the context builder, and what
 * the model should be told about a result travels as diagnostics, not as an error.
 */
import { writingAgentProfileForWorkspace } from "@/domain/agent/profiles";
import { bookDocumentBody } from "@/domain/agent/reads/book";
import { renderBookDraftDirectory } from "@/domain/agent/reads/draft-directory";
import { renderLongList } from "@/domain/agent/reads/long-list";
import { LENGTH_NOTICE_PREFIX } from "@/domain/agent/reads/whole-draft";
import { revisionForContent } from "@/domain/agent/revisions";
import type { WritingAgentRuntimeContext } from "@/domain/agent/runtime-context";
import type { WritingAgentTarget } from "@/domain/agent/targets";
import { countWritingContentCharacters } from "@/domain/agent/tools/content-counts";
import type {
  AgentCapabilities,
  AgentListResult,
  AgentMaterialResult,
  AgentReadResult,
  AgentWorkspacePort,
  RuntimeContextRequest,
  RunWork,
  StageProposalRequest,
  ToolIntentOf,
} from "@/domain/agent/workspace-port";
import { QuillmereError } from "@/domain/core/app-error";
import { inOrder } from "@/domain/core/lists/in-order";
import { codePointCount } from "@/domain/core/text/code-points";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import type { WorkCandidate } from "@/domain/proposals/candidate";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { unlessStopped } from "./assert-not-stopped";
import { AGENTS_MD_BUDGET, AgentRuntimeContextBuilder } from "./context/builder";
import { AgentWorks, type AgentWorksOptions } from "./context/works";
import type { AgentResourceGateway } from "./resources/gateway";
import type { WorkCandidates } from "./staging/candidates";
import type { AgentProposalStager } from "./staging/stager";
import type { AgentWorkspaceReader } from "./targets/reader";

/**
 * The whole object is also passed to AgentWorks and the context builder, so members used here but
 * not declared here, such as proposals, come from AgentWorksOptions.
 */
export interface AgentWorkspaceGatewayOptions extends AgentWorksOptions {
  readonly targets: Pick<AgentWorkspaceReader, "read">;
  readonly resources: AgentResourceGateway;
  readonly candidates: Pick<WorkCandidates, "load">;
  readonly stager: Pick<AgentProposalStager, "stage">;
}

type DraftTarget = Extract<WritingAgentTarget, { readonly kind: "draft" }>;

/** The works as the writing agents see them. It owns no file and no lock. */
export class AgentWorkspaceGatewayAdapter implements AgentWorkspacePort {
  /**
   * Shared with the context builder, so it has to be assigned before the builder is constructed.
   */
  private readonly works: AgentWorks;
  private readonly context: AgentRuntimeContextBuilder;

  constructor(private readonly options: AgentWorkspaceGatewayOptions) {
    this.works = new AgentWorks(options);
    this.context = new AgentRuntimeContextBuilder({ ...options, works: this.works });
  }

  loadRuntimeContext(request: RuntimeContextRequest): Promise<WritingAgentRuntimeContext> {
    return this.context.build(request);
  }

  /**
   * Loads the work just to prove that the id and type belong together; the loaded record is
   * dropped. The tool names then depend on the type alone, and AGENTS.md adds diagnostics without
   * blocking the answer.
   */
  async capabilities(projectId: string, type: WorkspaceType): Promise<AgentCapabilities> {
    // A factory, not an error, so that nothing is created unless the loader calls it.
    const mismatch = () => new Error("作品身份与智能体能力不匹配。");
    if (type === "long") await this.works.loadLong(projectId, mismatch);
    else await this.works.loadBook(projectId, type, mismatch);
    return {
      toolNames: writingAgentProfileForWorkspace(type).supportedTools,
      longV2Complete: type === "long",
      diagnostics: agentsMdDiagnostics(await this.works.loadAgentsMd(projectId, type)),
    };
  }

  read(
    projectId: string,
    type: WorkspaceType,
    target: WritingAgentTarget,
    includeAllSections: boolean,
    signal: AbortSignal,
  ): Promise<AgentReadResult> {
    // The checks run inside the callback, before anything is loaded.
    return unlessStopped(signal, () => {
      if (target.workspaceType !== type) throw refusal("读取目标不属于当前作品。");
      // Whole-text reading exists for the draft alone. With draft_section and
      // include_all_sections=true the call is refused here, not quietly read as a plain section.
      if (target.kind !== "draft" && includeAllSections) {
        throw refusal("include_all_sections 仅用于 kind=draft、id=draft。");
      }
      // Past this line the target is a draft without include_all_sections, which is also what lets
      // the compiler narrow it to DraftTarget for readDraftDirectory.
      if (target.kind !== "draft" || includeAllSections) return this.readTarget(projectId, target);
      // The directory shows the counts of both documents side by side, so choosing one has no
      // meaning there.
      if (target.document) {
        throw refusal("读取正文目录时，document 只与 include_all_sections=true 一起使用。");
      }
      return this.readDraftDirectory(projectId, target);
    });
  }

  list(
    projectId: string,
    type: WorkspaceType,
    intent: ToolIntentOf<"list">,
    signal: AbortSignal,
  ): Promise<AgentListResult> {
    return unlessStopped(signal, async () => {
      // Refused before loading, since the long list is rendered from an index that loadLong
      // supplies.
      if (type !== "long") throw new Error("短篇与剧本不开放结构 list 工具。");
      const mismatch = () => new Error("长篇索引身份不匹配。");
      return renderLongList((await this.works.loadLong(projectId, mismatch)).index, intent);
    });
  }

  queryLinkedMaterials(
    projectId: string,
    type: WorkspaceType,
    intent: ToolIntentOf<"query_linked_material_entries">,
    signal: AbortSignal,
  ): Promise<AgentMaterialResult> {
    return this.options.resources.queryMaterials(projectId, type, intent, signal);
  }

  loadSkill(
    projectId: string,
    type: WorkspaceType,
    intent: ToolIntentOf<"load_skill">,
    signal: AbortSignal,
  ): Promise<AgentListResult> {
    return this.options.resources.loadSkill(projectId, type, intent, signal);
  }

  stageProposal(request: StageProposalRequest, signal: AbortSignal): Promise<AgentProposal> {
    return this.options.stager.stage(request, signal);
  }

  candidate(work: RunWork): Promise<WorkCandidate> {
    return this.options.candidates.load(work);
  }

  /**
   * Finds the proposals of this run that ended as rejected, conflict or error; those of other runs
   * of the same work are left out.
   */
  async withdrawnProposals(work: RunWork): Promise<readonly AgentProposal[]> {
    const { projectId, workspaceType, runId } = work;
    // Asks for just the two fields it tests, so the same function can serve as the selector for
    // the store and as the filter on full proposals.
    const isWithdrawn = (one: Pick<AgentProposal, "runId" | "status">) =>
      one.runId === runId && ["rejected", "conflict", "error"].includes(one.status);
    const { proposals } = await this.options.proposals.select(
      workspaceType,
      projectId,
      isWithdrawn,
    );
    // Tests the loaded proposals by their own run and status, so the result keeps the rule
    // whatever else select returned.
    return proposals.filter(isWithdrawn);
  }

  private async readTarget(
    projectId: string,
    requested: WritingAgentTarget,
  ): Promise<AgentReadResult> {
    const read = await this.options.targets.read(projectId, requested);
    const { target, title, content, documents, metadataLines } = read;
    // The notice is looked for in the text itself, and just for aggregates: a single section that
    // happens to quote the prefix gets no diagnostic.
    const isLong = read.source === "aggregate" && content.includes(LENGTH_NOTICE_PREFIX);
    // The optional fields are spread in when present, so their keys are absent, not undefined,
    // when the reader gave none.
    return {
      target,
      title,
      content,
      ...(documents && { documents }),
      ...(metadataLines && { metadataLines }),
      revision: read.contentRevision,
      complete: true,
      diagnostics: isLong ? ["合计正文较长，已完整返回；后续精读请改用 draft_section。"] : [],
    };
  }

  /**
   * Reads the draft twice, once for bodies and once for character states, and joins the counts to
   * the sections by section id.
   */
  private async readDraftDirectory(
    projectId: string,
    target: DraftTarget,
  ): Promise<AgentReadResult> {
    const mismatch = () => refusal("作品身份与目标不匹配。");
    const { draft } = await this.works.loadBook(projectId, target.workspaceType, mismatch);
    const [bodies, states] = await Promise.all([
      this.draftDocumentCounts(projectId, { ...target, document: "body" }),
      this.draftDocumentCounts(projectId, { ...target, document: "character_state" }),
    ]);
    // A section without a document in a map counts 0 characters and still appears in the
    // directory.
    const sections = inOrder(draft.sections).map((section) => ({
      ...section,
      bodyCharacters: bodies.get(section.id) ?? 0,
      characterStateCharacters: states.get(section.id) ?? 0,
    }));
    // The revision below is taken from this rendered text, so it identifies the directory and
    // can't stand for the revision of a section's text.
    const content = renderBookDraftDirectory(draft.title, sections);
    return {
      target,
      title: draft.title,
      content,
      revision: revisionForContent(content),
      complete: true,
      diagnostics: [
        "这是正文目录，不是小节正文；读取或修改某一节请用 kind=draft_section 并指定 document。",
      ],
    };
  }

  /**
   * Calls the target reader directly, because read() refuses a draft target that names a document
   * without include_all_sections.
   */
  private async draftDocumentCounts(
    projectId: string,
    draft: DraftTarget,
  ): Promise<ReadonlyMap<string, number>> {
    const { documents = [] } = await this.options.targets.read(projectId, draft);
    // Keyed by the id of the document's target, which must equal the section id for the lookup in
    // readDraftDirectory to find it.
    return new Map(
      documents.map(({ target, content }) => [
        target.id,
        countWritingContentCharacters(bookDocumentBody(target, content)),
      ]),
    );
  }
}

function agentsMdDiagnostics(agentsMd: string | null): readonly string[] {
  // Null alone means missing; an empty file passes here and then counts 0 characters, which gives
  // no diagnostic.
  if (agentsMd === null) {
    return ["作品缺少 AGENTS.md，本次运行使用完整内置写作方法；建议补写作品级方法。"];
  }
  // A text exactly at the budget passes. The message spells out its number, so it has to be
  // changed together with the constant.
  return codePointCount(agentsMd) > AGENTS_MD_BUDGET
    ? ["作品 AGENTS.md 超过 10,000 字符，清理后才能启动写作智能体。"]
    : [];
}

/**
 * For requests that the caller got wrong; the plain errors elsewhere in the class carry no code.
 */
function refusal(message: string): QuillmereError {
  return new QuillmereError("configuration", message);
}
