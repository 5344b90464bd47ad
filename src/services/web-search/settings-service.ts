import { QuillmereError } from "@/domain/core/app-error";
import { safeParse } from "@/domain/core/schema";
import { truncateUnicode } from "@/domain/core/text/code-points";
import { textStart } from "@/domain/core/text/cut-text";
import type { CustomModelConfig } from "@/domain/models/settings";
import {
  groupKeyImportCandidates,
  matchesWebSearchKeyImport,
  type WebSearchKeyImportOffer,
  type WebSearchKeyImportSource,
} from "@/domain/web-search/key-import";
import { type WebSearchProviderId, webSearchProvider } from "@/domain/web-search/providers";
import type { WebSearchTestRequest, WebSearchTestResult } from "@/domain/web-search/results";
import {
  activeWebSearchProfile,
  KEY_SOURCE_TEXT_MAX_LENGTH,
  type WebSearchSettings,
  type WebSearchSettingsInput,
  WebSearchSettingsInputSchema,
  type WebSearchSettingsState,
  type WebSearchSettingsView,
} from "@/domain/web-search/settings";
import {
  planSettingsUpdate,
  type WebSearchSettingsUpdate,
  withKeySource,
} from "@/domain/web-search/settings-changes";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import type { SecureKeyStore } from "@/storage/models/key-store";
import type { SecureWebSearchKeyStore } from "@/storage/web-search/key-store";
import {
  type FileWebSearchSettingsRepository,
  requireSettings,
} from "@/storage/web-search/settings-repository";
import type { WebSearchRuntime } from "./session";
import { type WebSearchProviderTester, webSearchTestFailure } from "./tester";

interface WebSearchSettingsServiceOptions {
  readonly settings: FileWebSearchSettingsRepository;
  readonly keys: SecureWebSearchKeyStore;
  readonly tester: WebSearchProviderTester;
  models(): Promise<readonly CustomModelConfig[]>;
  readonly modelKeys: Pick<SecureKeyStore, "getApiKey">;
  now(): string;
}

const DEFAULT_TEST_QUERY = "Quillmere";

/** The one way to the search settings and keys. Only a run is ever given a key. */
export class WebSearchSettingsService {
  private readonly queue = new ProjectOperationQueue();

  constructor(private readonly options: WebSearchSettingsServiceOptions) {}

  /** Never fails: a run goes without web tools rather than not at all. */
  async resolveRuntime(): Promise<WebSearchRuntime | undefined> {
    const stored = await this.options.settings.read().catch(() => undefined);
    if (stored?.status !== "ready" || !stored.settings.enabled) return undefined;
    const profile = activeWebSearchProfile(stored.settings);
    const apiKey = profile && (await this.readableKey(profile.providerId));
    if (!apiKey) return undefined;
    const { providerId, maxResults } = profile;
    const { perRunCallLimit } = stored.settings;
    const baseUrl = webSearchProvider(providerId).defaultBaseUrl;
    return { config: { providerId, baseUrl, maxResults, perRunCallLimit }, apiKey };
  }

  getSettings(): Promise<WebSearchSettingsState> {
    return this.withLock(async () => {
      const stored = await this.options.settings.read();
      if (stored.status === "corrupt") return stored;
      return { status: "ready", view: await this.viewOf(stored.settings) };
    });
  }

  async saveSettings(input: WebSearchSettingsInput): Promise<WebSearchSettingsView> {
    const parsed = safeParse(WebSearchSettingsInputSchema, input);
    // Without its cause, whose issues may quote the key.
    if (!parsed.success)
      throw new QuillmereError("configuration", "联网搜索设置无效，请检查后重试。");
    return this.withLock(() => this.update((stored) => planSettingsUpdate(stored, parsed.output)));
  }

  setEnabled(enabled: boolean): Promise<WebSearchSettingsView> {
    return this.withLock(() =>
      this.update((stored) => ({ next: { ...stored, enabled }, keyChanges: [] })),
    );
  }

  /** The keys stay. */
  resetCorrupt(): Promise<WebSearchSettingsView> {
    return this.withLock(async () => this.viewOf(await this.options.settings.resetToDefaults()));
  }

  async test(request: WebSearchTestRequest): Promise<WebSearchTestResult> {
    const { tester } = this.options;
    const { providerId } = request;
    const { defaultBaseUrl: baseUrl, queryMaxChars } = webSearchProvider(providerId);
    const apiKey = request.apiKey?.trim() || (await this.readableKey(providerId));
    if (!apiKey) throw new QuillmereError("configuration", "请先填写或导入联网搜索 API Key。");
    const query = truncateUnicode(request.query?.trim() || DEFAULT_TEST_QUERY, queryMaxChars);
    return tester.test({ providerId, baseUrl, apiKey, query }).catch((failure) => {
      throw webSearchTestFailure(failure);
    });
  }

  async listKeyImportCandidates(providerId: WebSearchProviderId): Promise<WebSearchKeyImportOffer> {
    const currentKey = await this.readableKey(providerId);
    return {
      candidates: groupKeyImportCandidates(await this.importSources(providerId), currentKey),
      hasCurrentKey: Boolean(currentKey),
    };
  }

  /** Copies a model's key, and switches search on with this provider. */
  importKey(providerId: WebSearchProviderId, modelId?: string): Promise<WebSearchSettingsView> {
    return this.withLock(async () => {
      const [source] = await this.importSources(providerId, modelId);
      if (!source)
        throw new QuillmereError("configuration", "所选模型已不符合导入条件，请重新导入。");
      const keySource = {
        kind: "model",
        modelId: source.id,
        modelLabel: textStart(source.label, KEY_SOURCE_TEXT_MAX_LENGTH),
        importedAt: this.options.now(),
      } as const;
      return this.update((stored) => ({
        next: {
          ...stored,
          enabled: true,
          activeProviderId: providerId,
          profiles: withKeySource(stored, providerId, keySource),
        },
        keyChanges: [{ providerId, action: "set", apiKey: source.apiKey }],
      }));
    });
  }

  /** Keeps the key changes and the file write of one call together. */
  private withLock<T>(task: () => Promise<T>): Promise<T> {
    return this.queue.enqueue("settings", task);
  }

  /** Changes the keys, then the file. After a failure the keys are put back, as far as possible. */
  private async update(
    plan: (stored: WebSearchSettings) => WebSearchSettingsUpdate,
  ): Promise<WebSearchSettingsView> {
    const { settings, keys } = this.options;
    const { next, keyChanges } = plan(requireSettings(await settings.read()));
    const undoSteps: (() => Promise<void>)[] = [];
    try {
      for (const change of keyChanges) {
        const { providerId } = change;
        const previous = await keys.getApiKey(providerId).catch(() => undefined);
        // Noted first, since a write that fails may still have changed the entry.
        if (previous !== undefined) undoSteps.unshift(() => keys.setApiKey(providerId, previous));
        await keys.setApiKey(providerId, change.action === "set" ? change.apiKey : null);
      }
      return await this.viewOf(await settings.save(next));
    } catch (failure) {
      for (const undo of undoSteps) await undo().catch(() => {}); // the first failure is reported
      throw failure;
    }
  }

  private async viewOf(settings: WebSearchSettings): Promise<WebSearchSettingsView> {
    const profiles = settings.profiles.map(async (profile) => ({
      ...profile,
      hasApiKey: Boolean(await this.readableKey(profile.providerId)),
    }));
    return { ...settings, profiles: await Promise.all(profiles) };
  }

  /** A key that can't be read counts as missing. */
  private readableKey(providerId: WebSearchProviderId): Promise<string | null> {
    return this.options.keys.getApiKey(providerId).catch(() => null);
  }

  private async importSources(
    providerId: WebSearchProviderId,
    onlyModelId?: string,
  ): Promise<readonly WebSearchKeyImportSource[]> {
    const rule = webSearchProvider(providerId).keyImport;
    if (!rule) return [];
    const models = await this.options.models().catch((cause) => {
      throw new QuillmereError("storage", "无法读取自定义模型配置，请稍后重试。", { cause });
    });
    const sources: WebSearchKeyImportSource[] = [];
    for (const model of models) {
      const { id, label, modelId } = model;
      if (id !== (onlyModelId ?? id) || !matchesWebSearchKeyImport(model, true, rule)) continue;
      const apiKey = await this.options.modelKeys.getApiKey(id).catch(() => null);
      if (apiKey) sources.push({ id, label: label.trim() || modelId, apiKey });
    }
    return sources;
  }
}
