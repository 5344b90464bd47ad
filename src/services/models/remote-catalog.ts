import { createOpenCodeRequestHeaders } from "@/agent/transport/providers/session-headers";
import { QuillmereError } from "@/domain/core/app-error";
import { modelRequiresApiKey } from "@/domain/models/readiness";
import {
  nextPageCursor,
  parseRemoteModelList,
  REMOTE_MODEL_LIST_MAX_ITEMS,
  type RemoteModel,
  sortedById,
} from "@/domain/models/remote-list";
import type { HttpFetch, HttpRequest, Random } from "@/platform/platform";
import { jsonIn } from "@/storage/files/validated-json";
import { discardBody, readLimitedResponse } from "./limited-response";
import {
  buildHeaders,
  type ModelListRequest,
  nextPageUrl,
  resolveRemoteModelsUrl,
} from "./remote-request";

/** Both hold for a whole listing, over all its pages. */
const REMOTE_MODEL_LIST_TIMEOUT_MS = 15_000;
const REMOTE_MODEL_LIST_MAX_RESPONSE_BYTES = 2 * 1024 * 1024;
const MAX_PAGES = 20;
const MAX_CURSOR_LENGTH = 2000;

type PageRequest = HttpRequest & { readonly signal: AbortSignal };

/** Asks a provider which models it serves. No error of it quotes the provider or the request. */
export class KilnRemoteModelCatalog {
  constructor(
    private readonly fetcher: HttpFetch,
    private readonly random: Pick<Random, "uuid">,
  ) {}

  /** All models sorted by id, or a failure: never a part of the list. */
  async list(request: ModelListRequest): Promise<readonly RemoteModel[]> {
    if (request.apiKey.trim() === "" && modelRequiresApiKey(request.provider)) {
      throw new QuillmereError("configuration", "请先填写 API Key，再拉取可用模型。");
    }
    const timeout = new AbortController();
    const timer = setTimeout(() => timeout.abort(), REMOTE_MODEL_LIST_TIMEOUT_MS);
    try {
      return sortedById(await this.readPages(request, timeout.signal));
    } finally {
      clearTimeout(timer);
    }
  }

  private async readPages(
    request: ModelListRequest,
    signal: AbortSignal,
  ): Promise<Iterable<RemoteModel>> {
    const firstUrl = resolveRemoteModelsUrl(request);
    const openCodeHeaders = createOpenCodeRequestHeaders(request, this.random);
    const headers = { ...buildHeaders(request), ...openCodeHeaders() };
    const models = new Map<string, RemoteModel>();
    const cursors = new Set<string>();
    let url = firstUrl;
    let budget = REMOTE_MODEL_LIST_MAX_RESPONSE_BYTES;
    for (let page = 0; page < MAX_PAGES; page += 1) {
      // "manual", so that a redirect is reported with its status and not as a failed connection.
      const { payload, bytes } = await this.readPage(
        url,
        { headers, signal, redirect: "manual" },
        budget,
      );
      budget -= bytes;
      for (const model of parseRemoteModelList(payload)) {
        if (models.size < REMOTE_MODEL_LIST_MAX_ITEMS && !models.has(model.id))
          models.set(model.id, model);
      }
      const cursor = nextPageCursor(payload, request.api);
      if (cursor === "" || models.size === REMOTE_MODEL_LIST_MAX_ITEMS) return models.values();
      if (cursors.has(cursor) || cursor.length > MAX_CURSOR_LENGTH) {
        throw new QuillmereError("protocol", "模型列表分页信息无效。");
      }
      cursors.add(cursor);
      url = nextPageUrl(firstUrl, request.api, cursor);
    }
    throw new QuillmereError("protocol", "模型列表分页超过限制，请手动输入模型 ID。");
  }

  private async readPage(
    url: string,
    request: PageRequest,
    budget: number,
  ): Promise<{ payload: unknown; bytes: number }> {
    const { signal } = request;
    // Without its cause: an HTTP client that refuses a header quotes its value, which is the key.
    const response = await this.fetcher(url, request).catch(() => {
      throw networkError(signal, "无法连接模型服务，请检查 API 地址后重试。");
    });
    if (response.status < 200 || response.status > 299) {
      discardBody(response.body);
      throw httpError(response.status);
    }
    const text = await readLimitedResponse(response, budget, signal).catch((cause) => {
      throw networkError(signal, "读取模型列表失败，请稍后重试。", { cause });
    });
    if (text === null) throw new QuillmereError("protocol", "模型列表响应超过大小限制。");
    const payload = text.trim() === "" ? null : jsonIn(text);
    if (payload === undefined) throw new QuillmereError("protocol", "模型列表响应格式无效。");
    return { payload, bytes: new TextEncoder().encode(text).byteLength };
  }
}

function networkError(
  timeout: AbortSignal,
  message: string,
  options: ErrorOptions = {},
): QuillmereError {
  return new QuillmereError(
    "network",
    timeout.aborted ? "拉取模型超时，请稍后重试。" : message,
    options,
  );
}

function httpError(status: number): QuillmereError {
  if (status === 401 || status === 403) {
    return new QuillmereError("authentication", "密钥无效或没有权限拉取模型列表。", status);
  }
  if (status === 404) {
    return new QuillmereError(
      "configuration",
      "当前 API 地址没有提供模型列表接口，请手动输入模型 ID。",
      status,
    );
  }
  return new QuillmereError("server", `拉取模型失败（HTTP ${status}）。`, status);
}
