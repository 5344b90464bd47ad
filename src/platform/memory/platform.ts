import { base64Files } from "@/platform/base64-files";
import { pdfJsExtractor } from "@/platform/pdf/extractor";
import type {
  AppConfiguration,
  AppLifecycle,
  AppState,
  Clipboard,
  HttpFetch,
  Platform,
} from "@/platform/platform";
import { systemClock } from "@/platform/system-clock";
import { webDigests } from "@/platform/web-digests";
import { webRandom } from "@/platform/web-random";
import { MemoryDisk, MemoryFiles } from "./files";
import { MemoryPickers } from "./pickers";
import { MemorySharing } from "./sharing";

export interface MemoryPlatform extends Platform {
  readonly lifecycle: MemoryLifecycle;
  readonly clipboard: MemoryClipboard;
  readonly pickers: MemoryPickers;
  readonly sharing: MemorySharing;
}

export interface MemoryDevice {
  readonly disk?: MemoryDisk;
  readonly fetch?: HttpFetch;
  readonly configuration?: Partial<AppConfiguration>;
}

/** A whole device in memory, for tests and measurements. */
export function memoryPlatform(device: MemoryDevice = {}): MemoryPlatform {
  const disk = device.disk ?? new MemoryDisk();
  const files = new MemoryFiles(disk);
  return {
    claimWorkspace: async () => files.claim(),
    files,
    binaryFiles: base64Files(files),
    pickers: new MemoryPickers(),
    sharing: new MemorySharing(),
    notes: {
      read: (name) => disk.notes.get(name) ?? null,
      write: (name, text) => void disk.notes.set(name, text),
      delete: (name) => void disk.notes.delete(name),
    },
    secrets: {
      get: async (name) => disk.secrets.get(name) ?? null,
      set: async (name, secret) => {
        if (!/^[\w.-]+$/.test(name)) throw new Error(`No name for a secret: ${name}`);
        disk.secrets.set(name, secret);
      },
      delete: async (name) => void disk.secrets.delete(name),
    },
    fetch: device.fetch ?? offline,
    random: webRandom,
    digests: webDigests,
    pdfExtractor: pdfJsExtractor,
    clock: systemClock,
    clipboard: new MemoryClipboard(),
    lifecycle: new MemoryLifecycle(),
    configuration: {
      version: "0.0.0",
      publicModelService: { baseUrl: "", configured: false },
      publicDataToken: "",
      startupDiagnostics: false,
      ...device.configuration,
    },
  };
}

class MemoryLifecycle implements AppLifecycle {
  state: AppState = "active";
  private readonly listeners = new Set<(state: AppState) => void>();

  subscribe(listener: (state: AppState) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  become(state: AppState): void {
    this.state = state;
    for (const listener of this.listeners) listener(state);
  }
}

class MemoryClipboard implements Clipboard {
  text = "";

  async writeText(text: string): Promise<boolean> {
    this.text = text;
    return true;
  }
}

const offline: HttpFetch = async (url) => {
  throw new TypeError(`This device is offline and cannot reach ${new URL(url).host}.`);
};
