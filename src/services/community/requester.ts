import * as v from "valibot";
import {
  hasExpired,
  type MarketplaceSession,
  SIGNED_OUT_SESSION,
} from "@/domain/community/account";
import { QuillmereError } from "@/domain/core/app-error";
import type { HttpFetch, HttpResponse } from "@/platform/platform";
import { discardBody, readLimitedResponse } from "@/services/models/limited-response";
import { ProjectOperationQueue } from "@/storage/files/project-operation-queue";
import type { MarketplaceCredential, MobileMarketplaceCredentials } from "./credentials";
import {
  marketplaceError,
  marketplaceHttpError,
  oversizedAnswerError,
  readMarketplaceErrorCode,
  sessionChangedError,
} from "./errors";
import { parseAnswer } from "./wire";

const MARKETPLACE_TIMEOUT = 12_000;
/** Feedback carries screenshots. */
const FEEDBACK_TIMEOUT = 60_000;
export const MARKETPLACE_RESPONSE_LIMIT = 2 * 1024 * 1024;

type Method = "GET" | "POST" | "PUT" | "DELETE";

interface SendOptions {
  readonly body?: unknown;
  /** Sends the account's token, and fails with status 401 without a live one. */
  readonly authenticated?: boolean;
  readonly signal?: AbortSignal | undefined;
}

const envelopeSchema = v.object({ data: v.nonOptional(v.unknown()) });

/** The configured address without its last slashes; empty unless it is a plain HTTPS address. */
export function marketplaceBaseUrl(value: unknown): string {
  try {
    const url = new URL(typeof value === "string" ? value.trim() : "");
    const isPlain = !(url.username || url.password || url.search || url.hash);
    return url.protocol === "https:" && isPlain
      ? url.origin + url.pathname.replace(/\/+$/, "")
      : "";
  } catch {
    return ""; // not an address at all
  }
}

/** The one way to the community's API, for skills, teams and feedback. It never repeats a request. */
export class MarketplaceRequester {
  protected credential: MarketplaceCredential | null = null;
  protected snapshot: MarketplaceSession = SIGNED_OUT_SESSION;
  /** Rises when a sign-in starts or the session ends. What began under an older one doesn't count. */
  protected epoch = 0;
  private firstRead: Promise<void> | undefined;
  private readonly storageQueue = new ProjectOperationQueue();

  constructor(
    /** Empty when the service is not configured. */
    private readonly baseUrl: string,
    protected readonly credentials: MobileMarketplaceCredentials,
    private readonly fetcher: HttpFetch,
    protected readonly now: () => number,
  ) {}

  /** Reads the stored token once. Not at construction: a browser's key store is not open by then. */
  protected get ready(): Promise<void> {
    this.firstRead ??= this.credentials.read().then((stored) => {
      this.credential = stored;
    });
    return this.firstRead;
  }

  /** The same, without its failure, which only a restore reports. */
  protected get settled(): Promise<void> {
    return this.ready.catch(() => {});
  }

  /** Gives the answer's `data`, unchecked. Every failure is a `QuillmereError`. */
  send(method: Method, path: string, options: SendOptions = {}): Promise<unknown> {
    return this.request(method, path, options);
  }

  protected async request(
    method: Method,
    path: string,
    { body, authenticated = false, signal }: SendOptions,
    explicitToken?: string,
  ): Promise<unknown> {
    if (!this.baseUrl) throw new QuillmereError("configuration", "当前环境未配置技能广场服务。");
    if (authenticated) await this.settled;
    const { epoch, credential } = this;
    if (authenticated && hasExpired(credential?.expiresAt, this.now())) {
      await this.clear();
      throw marketplaceHttpError(401);
    }
    const token = explicitToken ?? (authenticated ? credential?.token : undefined);
    const timeout = path.startsWith("/me/feedback") ? FEEDBACK_TIMEOUT : MARKETPLACE_TIMEOUT;
    return withDeadline(timeout, signal, async (deadline) => {
      const response = await this.fetcher(this.baseUrl + path, {
        method,
        signal: deadline,
        redirect: "error",
        sendOnce: method !== "GET",
        ...headersAndBody(body, token),
      });
      const { status } = response;
      if (authenticated && status === 401 && epoch === this.epoch) {
        await this.clear().catch((failure) => {
          discardBody(response.body);
          throw failure;
        });
      }
      const text = await readMarketplaceResponse(response, deadline);
      if (status < 200 || status > 299) {
        throw marketplaceHttpError(status, readMarketplaceErrorCode(text), path);
      }
      if (deadline.aborted) throw new QuillmereError("network", "技能广场请求已取消或超时。");
      if (authenticated && epoch !== this.epoch) throw sessionChangedError();
      return status === 204 ? undefined : parseAnswer(envelopeSchema, JSON.parse(text)).data;
    });
  }

  /** Signs out in memory at once. It fails only when the key store keeps the token. */
  protected clear(): Promise<void> {
    this.epoch += 1;
    this.credential = null;
    this.snapshot = SIGNED_OUT_SESSION;
    return this.store(() => this.credentials.clear());
  }

  /** Orders the key store's changes, so that an older one never lands after a newer one. */
  protected store(task: () => Promise<void>): Promise<void> {
    return this.storageQueue.enqueue("credentials", task);
  }
}

/** A time-out or a cancellation is reported as such, whatever failed first because of it. */
async function withDeadline<T>(
  timeout: number,
  signal: AbortSignal | undefined,
  exchange: (deadline: AbortSignal) => Promise<T>,
): Promise<T> {
  const cancelled = () => new QuillmereError("network", "技能广场请求已取消。");
  if (signal?.aborted) throw cancelled();
  const controller = new AbortController();
  const abort = () => controller.abort();
  let timedOut = false;
  const timer = setTimeout(() => {
    timedOut = true;
    abort();
  }, timeout);
  signal?.addEventListener("abort", abort);
  try {
    return await exchange(controller.signal);
  } catch (cause) {
    if (timedOut) throw new QuillmereError("network", "技能广场请求超时，请稍后重试。", { cause });
    throw signal?.aborted ? cancelled() : marketplaceError(cause);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener("abort", abort);
  }
}

function headersAndBody(body: unknown, token: string | undefined) {
  const headers = {
    Accept: "application/json",
    ...(token && { Authorization: `Bearer ${token}` }),
  };
  if (body === undefined) return { headers };
  return {
    headers: { ...headers, "Content-Type": "application/json" },
    body: JSON.stringify(body),
  };
}

async function readMarketplaceResponse(
  response: HttpResponse,
  signal: AbortSignal,
): Promise<string> {
  const text = await readLimitedResponse(response, MARKETPLACE_RESPONSE_LIMIT, signal);
  if (text === null) throw oversizedAnswerError();
  return text;
}
