import { onTestFinished } from "vitest";
import { composeApp } from "@/application/compose";
import type { AppStore } from "@/application/store";
import type { SyncRequest } from "@/domain/sync/requests";
import type { SyncInitializationPreview, SyncStatus } from "@/domain/sync/status";
import type { Clock, Platform } from "@/platform/platform";
import { startWebDavServer, type WebDavServer } from "../../../preview/webdav-server";
import { doneValue } from "../apps/outcome";
import { FaultyDevice } from "../disk/faulty-device";
import { trustingFetch } from "../servers/trusting-fetch";

export type SyncOptions = Omit<Extract<SyncRequest, { operation: "sync" }>, "operation">;
export type WebDavAccount = Pick<WebDavServer, "endpoint" | "username" | "password">;

/** Two whole apps without works, joined to one space on a real WebDAV server. They end with their test. */
export async function startSyncApps() {
  const server = await startWebDavServer();
  onTestFinished(() => server.close());
  const a = await new SyncApp(server).start();
  const spaceId = await a.join("甲", null);
  const b = await new SyncApp(server).start();
  await b.join("乙", spaceId);
  return { server, spaceId, a, b };
}

/** The whole app on a memory disk. `device.faults` fails its files, or kills it. */
export class SyncApp<Server extends WebDavAccount = WebDavServer> {
  readonly store: AppStore;

  constructor(
    readonly server: Server,
    readonly device = new FaultyDevice(),
    /** Replaces parts of the device, until a restart. */
    replaced: Partial<Platform> = {},
  ) {
    const { platform } = device;
    const clock = hurried(platform.clock);
    this.store = composeApp({ ...platform, fetch: trustingFetch, clock, ...replaced });
  }

  get state() {
    return this.store.getState();
  }

  get titles(): readonly string[] {
    return this.state.workspaceCatalog?.projects.map(({ title }) => title) ?? [];
  }

  async start(): Promise<this> {
    await this.state.initialize();
    return this;
  }

  /** The app as it starts after a kill at this moment. */
  restart(): Promise<SyncApp<Server>> {
    return new SyncApp(this.server, this.device.restarted()).start();
  }

  /** Connects, and joins the space or creates one. Gives its id. */
  async join(deviceName: string, spaceId: string | null): Promise<string> {
    const { endpoint, username, password } = this.server;
    const config = {
      schemaVersion: 1,
      provider: "webdav",
      endpoint,
      username,
      directory: "QuillmereSync",
      spaceId: null,
      deviceName,
      excludedKeys: [],
    } as const;
    await this.state.deviceSyncRequest({ operation: "connect", config, password });
    return (await this.request({ operation: "join", spaceId })).config?.spaceId ?? "";
  }

  /** Both ways, without stopping at the preview of a first sync. */
  sync(options: SyncOptions = {}): Promise<SyncStatus> {
    return this.request({ operation: "sync", confirmFirst: true, ...options });
  }

  /** Previews the other app's data, and replaces this one's with it. */
  async initializeFrom(source: SyncApp<Server>): Promise<SyncStatus> {
    const { token } = await this.previewOf(source);
    return this.request({ operation: "initialize", token });
  }

  async previewOf(source: SyncApp<Server>): Promise<SyncInitializationPreview> {
    const { deviceId } = await source.request({ operation: "status" });
    const request = { operation: "preview-initialization", deviceId } as const;
    const response = await this.state.deviceSyncRequest(request);
    if (response.kind !== "initialization-preview") throw new Error("Expected a preview.");
    return response.preview;
  }

  async request(request: SyncRequest): Promise<SyncStatus> {
    const response = await this.state.deviceSyncRequest(request);
    if (response.kind !== "status") throw new Error(`Expected a status, not ${response.kind}.`);
    return response.status;
  }

  /** Creates and opens a work, and types into its first document without waiting for the save. */
  async write(workspaceType: "short" | "script" | "long", title: string, text: string) {
    doneValue(await this.state.createWorkspace({ workspaceType, title }));
    this.state.updateDocument(text);
  }
}

/** A second passes between any two looks, so the transport never has to space its requests. */
function hurried(clock: Clock): Clock {
  let looks = 0;
  const elapsed = () => {
    looks += 1;
    return looks * 1000;
  };
  return { ...clock, elapsed };
}
