import { isBlocked } from "@/application/busy-flags";
import { BUSY, DONE, failed, type Outcome } from "@/application/outcome";
import type { AppState, StoreAccess } from "@/application/state";
import type {
  AgentResourceSnapshot,
  AgentResourceStatePort,
  SaveResourceBindingsRequest,
} from "@/domain/agent/state-port";
import { type AppError, QuillmereError, toAppError } from "@/domain/core/app-error";
import { type AgentResourceViewState, EMPTY_AGENT_RESOURCE_VIEW_STATE } from "./state";

export interface AgentResourceActions {
  /** Call it again when the open work or the libraries change. "busy": a newer request took over. */
  loadAgentResourceState(projectId: string): Promise<Outcome>;
  saveAgentResourceBindings(request: SaveResourceBindingsRequest): Promise<Outcome>;
}

interface Operation {
  readonly projectId: string;
  /** Compared by identity: what was read for other libraries is out of date. */
  readonly catalog: AppState["catalogLibraries"];
  readonly outcome: Promise<Outcome>;
}

const OUTDATED: AppError = { code: "busy", message: "资源绑定已经更新，请重新检查后再保存。" };

export function createAgentResourceActions(
  { get, set }: StoreAccess,
  resourceState: AgentResourceStatePort,
): AgentResourceActions {
  /** Counts the requests; only the newest may change the state. */
  let version = 0;
  let currentLoad: Operation | null = null;
  const saves = new Map<string, Operation>();

  function loadAgentResourceState(projectId: string): Promise<Outcome> {
    const { catalogLibraries: catalog, agentResourceState: shown } = get();
    if (currentLoad?.projectId === projectId && currentLoad.catalog === catalog) {
      return currentLoad.outcome;
    }
    const save = saves.get(projectId);
    const isShown = shown.projectId === projectId;
    if (save?.catalog === catalog && isShown && shown.phase === "saving") return save.outcome;

    const own = ++version;
    const ownsState = () => own === version && get().catalogLibraries === catalog;
    const outcome = load(projectId, ownsState).finally(() => {
      if (own === version) currentLoad = null;
    });
    currentLoad = { projectId, catalog, outcome };
    show({ ...(isShown ? shown : EMPTY_AGENT_RESOURCE_VIEW_STATE), projectId, phase: "loading" });
    return outcome;
  }

  async function load(projectId: string, ownsState: () => boolean): Promise<Outcome> {
    await saves.get(projectId)?.outcome;
    if (!ownsState()) return BUSY;
    const reading = resourceState.loadResourceState(projectId);
    const outcome = await publish(projectId, reading, ownsState);
    return ownsState() ? outcome : BUSY;
  }

  async function saveAgentResourceBindings(request: SaveResourceBindingsRequest): Promise<Outcome> {
    const { projectId } = request;
    const { catalogLibraries: catalog, agentResourceState: shown } = get();
    if (isBlocked(get(), "resource-change") || saves.has(projectId)) return BUSY;
    if (shown.projectId !== projectId || shown.bindings === null) return BUSY;
    if (shown.bindings.revision !== request.expectedRevision) {
      set({ lastError: OUTDATED });
      return failed(OUTDATED);
    }
    const own = ++version;
    currentLoad = null;
    const saving = resourceState.saveResourceBindings(request);
    const outcome = publish(projectId, saving, () => own === version).finally(() =>
      saves.delete(projectId),
    );
    saves.set(projectId, { projectId, catalog, outcome });
    set({ agentResourceState: { ...shown, phase: "saving" }, lastError: null });
    return outcome;
  }

  async function publish(
    projectId: string,
    result: Promise<AgentResourceSnapshot>,
    ownsState: () => boolean,
  ): Promise<Outcome> {
    try {
      const snapshot = await result;
      if (snapshot.projectId !== projectId || snapshot.bindings.projectId !== projectId) {
        throw new QuillmereError("protocol", "资源绑定状态与请求作品不匹配。");
      }
      if (ownsState()) show({ ...snapshot, phase: "ready" });
      return DONE;
    } catch (failure) {
      const error = toAppError(failure);
      const agentResourceState = { ...get().agentResourceState, phase: "error" } as const;
      if (ownsState()) set({ agentResourceState, lastError: error });
      return failed(error);
    }
  }

  function show(agentResourceState: AgentResourceViewState): void {
    set({ agentResourceState });
  }

  return { loadAgentResourceState, saveAgentResourceBindings };
}
