import { onTestFinished } from "vitest";
import { composeApp } from "@/application/compose";
import type { AppStore } from "@/application/store";
import type { WorkspaceDocumentSelection, WorkspaceType } from "@/domain/core/workspace-records";
import type { CustomModelConfig } from "@/domain/models/settings";
import { projectAgentProposals } from "@/domain/proposals/state";
import { findWorkspaceDocumentSelection } from "@/domain/workspace/work-documents";
import { MemoryDisk } from "@/platform/memory/files";
import { memoryPlatform } from "@/platform/memory/platform";
import type { DeviceFiles, Platform } from "@/platform/platform";
import { modelConfig } from "../models/configs";
import { type ModelServer, type StreamedReply, startModelServer } from "../models/server";
import { required } from "../required";
import { appStorageOn } from "../storage/workspace";
import { doneValue } from "./outcome";

type State = ReturnType<AppStore["getState"]>;

export interface AgentAppOptions {
  /** The kind of work that is created and opened; null for none. By default a short story. */
  readonly work?: WorkspaceType | null;
  readonly model?: Partial<CustomModelConfig>;
  /** Changes the device, as for faults. It is also applied at a restart. */
  device?(platform: Platform): Platform;
  /** Builds the store, where a test replaces one of its services. */
  compose?(platform: Platform): AppStore;
}

/** A chapter or section: what the editor opens, and the arguments by which the tools name its body. */
export interface Chapter {
  readonly selection: WorkspaceDocumentSelection;
  readonly target: { readonly kind?: "draft_section"; readonly id: string; document: "body" };
}

/** The whole app over memory files, with a work and a model on loopback. It ends with its test. */
export async function startAgentApp(options: AgentAppOptions = {}): Promise<AgentApp> {
  const server = await startModelServer();
  onTestFinished(() => server.close());
  const app = await new AgentApp(server, new MemoryDisk(), options).start();
  const model = modelConfig("test-model", { baseUrl: server.baseUrl, ...options.model });
  doneValue(await app.state.saveModel(model, "test-key"));
  const { work: workspaceType = "short" } = options;
  if (workspaceType) doneValue(await app.state.createWorkspace({ workspaceType, title: "雨夜" }));
  return app;
}

export class AgentApp {
  readonly store: AppStore;

  constructor(
    readonly server: ModelServer,
    readonly disk: MemoryDisk,
    private readonly options: AgentAppOptions,
  ) {
    const { device = (platform) => platform, compose = composeApp } = options;
    this.store = compose(device(memoryPlatform({ disk, fetch })));
  }

  get state(): State {
    return this.store.getState();
  }

  /** The last message. */
  get reply() {
    return required(this.state.conversation.messages.at(-1));
  }

  /** The open work's proposals, oldest first. */
  get proposals() {
    return projectAgentProposals(this.state.agentProposalState, this.open.projectId);
  }

  get open(): WorkspaceDocumentSelection {
    return required(this.state.activeDocument);
  }

  async start(): Promise<this> {
    await this.state.initialize();
    return this;
  }

  /** The app as it starts after a kill at this moment. */
  restart(): Promise<AgentApp> {
    return new AgentApp(this.server, this.disk.afterPowerCut(), this.options).start();
  }

  /** What a decision on one of `proposals` takes. */
  reservation(index = 0) {
    const { id, revision } = required(this.proposals.at(index));
    return { proposalId: id, proposalRevision: revision };
  }

  async chapter(index: number): Promise<Chapter> {
    const { projectId, workspaceType } = this.open;
    const { books, longProjects } = await this.storage();
    const select = (documentId: string) =>
      required(findWorkspaceDocumentSelection(this.state.workspaceTrees, projectId, documentId));
    if (workspaceType === "long") {
      const { chapters } = (await longProjects.load(projectId)).index;
      const { chapterCardId: id, body } = required(chapters.at(index));
      return { selection: select(body.id), target: { id, document: "body" } };
    }
    const { draft } = await books.loadManifest(workspaceType, projectId);
    const { id, body } = required(draft.sections.at(index));
    return { selection: select(body.id), target: { kind: "draft_section", id, document: "body" } };
  }

  async storedText(selection = this.open): Promise<string> {
    const { documents } = await this.storage();
    return (await documents.read(selection)).content;
  }

  /** What the tools have answered, as the last request shows it to the model. */
  toolResults(): readonly string[] {
    const messages = this.server.requests.at(-1)?.body?.messages ?? [];
    return messages.filter(({ role }) => role === "tool").map(({ content }) => String(content));
  }

  until(holds: (state: State) => unknown): Promise<void> {
    return new Promise((resolve) => {
      if (holds(this.state)) return resolve();
      const unsubscribe = this.store.subscribe((state) => {
        if (!holds(state)) return;
        unsubscribe();
        resolve();
      });
    });
  }

  /** Reads a copy of the disk, past the app's caches. */
  private async storage() {
    const device = memoryPlatform({ disk: this.disk.afterPowerCut() });
    await device.claimWorkspace();
    return appStorageOn(device);
  }
}

/** A reply of the model that calls one tool. */
export function toolCall(name: string, args: object, text = ""): StreamedReply {
  return { text, toolCalls: [{ name, arguments: args }] };
}

/** The two replies with which a model reads a chapter and replaces its text. */
export function overwrite({ target }: Chapter, content: string): readonly StreamedReply[] {
  return [
    toolCall("read", target),
    toolCall("edit", { ...target, content, allow_overwrite_existing: true }),
  ];
}

/** A reply that asks the author to choose between "晴" and "雨". */
export function askWeather(): StreamedReply {
  const options = [
    { id: "sun", label: "晴" },
    { id: "rain", label: "雨" },
  ];
  return toolCall("ask_user_question", { questions: [{ id: "sky", question: "天气？", options }] });
}

/** A device on which `hooks.before` sees every call of its files, and may fail it by throwing. */
export function hookedFiles() {
  const hooks = { before: (_method: keyof DeviceFiles, _path: string, _to?: string): unknown => 0 };
  const device = (platform: Platform): Platform => ({
    ...platform,
    files: new Proxy(platform.files, {
      get: (files, method: "move") => async (path: string, to: string) => {
        hooks.before(method, path, to);
        return files[method](path, to);
      },
    }),
  });
  return { hooks, device };
}

export function failDisk(): never {
  throw new Error("The disk failed.");
}

/** A promise that the test resolves, as for `holdUntil`. */
export function latch(): { readonly opened: Promise<void>; open(): void } {
  let open = () => {};
  const opened = new Promise<void>((resolve) => {
    open = resolve;
  });
  return { opened, open };
}
