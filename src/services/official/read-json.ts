import { QuillmereError } from "@/domain/core/app-error";
import type { HttpFetch, HttpResponse } from "@/platform/platform";
import { discardBody, readLimitedResponse } from "@/services/models/limited-response";
import { jsonIn } from "@/storage/files/validated-json";

export interface ManagedRequestOptions {
  readonly method?: string;
  readonly body?: string;
  readonly sendOnce?: boolean;
  /** Makes the error for a status that is no success. `body` is undefined if it was unreadable. */
  readonly httpError?: (status: number, body: unknown) => QuillmereError;
}

/** For the whole exchange, the body included. */
const TIMEOUT_MS = 15_000;
const MAX_RESPONSE_BYTES = 1_000_000;

/** One request to the official service, never repeated. */
export async function readManagedJson(
  url: string,
  headers: Readonly<Record<string, string>>,
  fetcher: HttpFetch,
  { httpError, ...request }: ManagedRequestOptions = {},
): Promise<unknown> {
  const timeout = new AbortController();
  const { signal } = timeout;
  const timer = setTimeout(() => timeout.abort(), TIMEOUT_MS);
  try {
    const response = await fetcher(url, {
      ...request,
      headers: { Accept: "application/json", ...headers },
      redirect: "manual", // so that it is reported with its status
      signal,
    });
    const { status } = response;
    if (status >= 200 && status <= 299) return await readBody(response, signal);
    if (httpError) throw httpError(status, await readBody(response, signal).catch(() => undefined));
    discardBody(response.body);
    throw statusError(status);
  } catch (failure) {
    if (failure instanceof QuillmereError) throw failure;
    // Without its cause: an HTTP client that refuses a header quotes its value, which is the key.
    throw new QuillmereError("network", "无法连接模型服务，请检查网络后重试。");
  } finally {
    clearTimeout(timer);
  }
}

async function readBody(response: HttpResponse, signal: AbortSignal): Promise<unknown> {
  const text = await readLimitedResponse(response, MAX_RESPONSE_BYTES, signal).catch((failure) => {
    throw signal.aborted ? new QuillmereError("network", "模型服务请求超时，请重试。") : failure;
  });
  if (text === null) throw new QuillmereError("protocol", "模型服务响应超过大小限制。");
  if (text === "") throw new QuillmereError("protocol", "模型服务返回了空响应。");
  const json = jsonIn(text);
  if (json === undefined) throw new QuillmereError("protocol", "模型服务响应格式无效。");
  return json;
}

function statusError(status: number): QuillmereError {
  return status === 401 || status === 403
    ? new QuillmereError("authentication", "密钥无效或没有访问权限。", status)
    : new QuillmereError("server", `模型服务暂时不可用（HTTP ${status}）。`, status);
}
