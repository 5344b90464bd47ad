/*
 * Turns failed replies and failed connections into errors whose message can be shown to the author
 * as it is. Replies are matched by status, while network failures are matched by the words in
 * their messages and codes, since each platform reports them differently. Both paths end in a
 * general text when nothing matches.
 */
import { QuillmereError } from "@/domain/core/app-error";

/** A failure whose message is already the text for the author. */
export class WebDavError extends QuillmereError {
  override readonly name = "WebDavError";

  constructor(message: string, options?: ErrorOptions) {
    super("network", message, options);
  }
}

export const DAV_TIMED_OUT = "连接网盘超时，请重试。";

/** Some servers answer 405 to the PUT that fills their disk. */
export const DAV_WRITE_REFUSED = "网盘拒绝写入文件（405），可能是空间不足，请检查网盘空间后重试。";

export const DAV_WEB_PAGE =
  "服务器返回了登录页等网页，而不是网盘内容。请核对服务器地址；如果当前网络需要登录，请先在浏览器中登录，再重试。";

/**
 * A status that isn't listed gets the general text with its number, so 502 reads
 * “网盘请求失败（502），请稍后重试。”.
 */
const STATUS_TEXTS: Readonly<Record<number, string>> = {
  401: "网盘账号或应用密码不正确。",
  403: "没有访问该同步目录的权限。",
  404: "服务器上没有这个位置（404），请检查服务器地址和同步目录。",
  405: "服务器不支持所需的 WebDAV 操作。",
  409: "服务器无法使用这个位置（409），请检查服务器地址和同步目录。",
  413: "文件超过网盘允许的大小。",
  423: "网盘中的文件正被占用（423），请关闭正在使用它的程序后重试。",
  429: "网盘请求过于频繁，请稍后重试。",
  500: "网盘服务器出错（500），可能是空间不足，请检查网盘空间后重试。",
  507: "网盘空间不足，请清理后重试。",
};

/** What browsers, Node, Android and iOS call each kind of failure. The first match wins. */
const NETWORK_TEXTS: readonly (readonly [signs: RegExp, text: string])[] = [
  [
    /ERR_NAME_NOT_RESOLVED|ENOTFOUND|EAI_AGAIN|UnknownHostException|Unable to resolve host|hostname could not be found/i,
    "无法解析网盘服务器地址，请检查地址和 DNS 设置。",
  ],
  [
    /ERR_CERT_|ERR_SSL_|CERT_|SELF_SIGNED|SSLHandshakeException|SSLPeerUnverifiedException|CertPathValidatorException|Trust anchor|certificate|secure connection/i,
    "网盘安全证书验证失败，请检查服务器证书和系统时间。",
  ],
  [
    /ERR_PROXY_|ERR_TUNNEL_CONNECTION_FAILED|ERR_NO_SUPPORTED_PROXIES/i,
    "无法通过代理连接网盘，请检查系统代理设置。",
  ],
  [
    /TIMED_OUT|ETIMEDOUT|UND_ERR_CONNECT_TIMEOUT|UND_ERR_HEADERS_TIMEOUT|UND_ERR_BODY_TIMEOUT|SocketTimeoutException|timed out/i,
    DAV_TIMED_OUT,
  ],
  [
    /ERR_CONNECTION_REFUSED|ERR_CONNECTION_RESET|ERR_CONNECTION_CLOSED|ECONNREFUSED|ECONNRESET|ConnectException|connection was lost|could not connect to the server/i,
    "网盘连接被拒绝或中断，请检查网络后重试。",
  ],
];

/**
 * Counts the failure itself and up to three nested causes. The bound also ends the walk when
 * causes form a circle.
 */
const CAUSES_READ = 4;

function davError(status: number): WebDavError {
  return new WebDavError(STATUS_TEXTS[status] ?? `网盘请求失败（${status}），请稍后重试。`);
}

/** 坚果云 answers 503 when an account has used up its requests, where others say 429. */
export function davReplyError(reply: { status: number; content: string }): WebDavError {
  // Both signs are needed: a 503 without the word keeps its own number and the general text.
  const isThrottled = reply.status === 503 && reply.content.includes("BlockedTemporarily");
  return davError(isThrottled ? 429 : reply.status);
}

export function davNetworkError(cause: unknown): WebDavError {
  // An error that already has its text, such as a timeout, must not be replaced by a more general
  // one.
  if (cause instanceof WebDavError) return cause;
  const description = describe(cause, CAUSES_READ);
  // When nothing matches, the empty array leaves the text undefined and the general message is
  // used.
  const [, text] = NETWORK_TEXTS.find(([signs]) => signs.test(description)) ?? [];
  return new WebDavError(text ?? "无法连接网盘，请检查网络和服务器地址。", { cause });
}

/**
 * Joins messages and codes along the chain, because the telling code is often on the cause. “fetch
 * failed” with a cause of code ENOTFOUND gives a string that holds both, and the first pattern
 * matches. A thrown value that isn't an Error gives an empty string.
 */
function describe(failure: unknown, depth: number): string {
  if (depth === 0 || !(failure instanceof Error)) return "";
  const code = "code" in failure ? failure.code : undefined;
  const codeText = typeof code === "string" || typeof code === "number" ? code : "";
  return ` ${failure.message} ${codeText}${describe(failure.cause, depth - 1)}`;
}
