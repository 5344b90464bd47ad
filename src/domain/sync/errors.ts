import { QuillmereError } from "@/domain/core/app-error";

/** Why an initialisation from another device was refused. */
export const INITIALIZATION_REFUSALS = {
  noSource: "请先选择另一台已上传数据的设备。",
  emptySource: "来源设备没有可下载的作品或资料，未清除本机数据。",
  unmerged: "远端还有未合并的版本，请先在电脑端完成同步后重试。",
  incomplete: "远端作品不完整或不兼容，请先在来源电脑更新并重新上传。",
  missingLibraries: "远端作品绑定的资料不完整，请先在电脑端同步全部作品和资料库。",
  expired: "初始化预览已过期，请重新下载预览。",
  remoteChanged: "远端数据已更新，请重新下载预览后确认。",
  localChanged: "本机数据已变化，请重新下载预览后确认。",
  unfinished: "本机初始化尚未完成，请重启应用恢复。",
  unsupported: "当前环境不支持初始化本机。",
} as const;

const SYNC_INITIALIZATION_ERRORS: readonly string[] = Object.values(INITIALIZATION_REFUSALS);

export const SYNC_PENDING_WRITE_FALLBACK =
  "本机有未完成的同步写入，已暂停同步以保护数据；请重启应用后查看提示。";

/** An interrupted sync write that can't be finished. */
export class SyncPendingWriteError extends Error {
  override readonly name = "SyncPendingWriteError";

  /** `root` is the work's folder, or null when the record of the write can't be read. */
  constructor(
    message: string,
    readonly root: string | null,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }
}

/** An item that may not be written. The author reads its message and its paths. */
export class SyncItemValidationError extends Error {
  override readonly name = "SyncItemValidationError";

  constructor(
    readonly paths: readonly string[],
    message = "作品缺少索引引用的文件，请在来源设备更新应用并重新上传。",
    options?: ErrorOptions,
  ) {
    super(message, options);
  }
}

export function checkCancelled(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw new Error("同步已取消。");
}

/** The text that the author reads. Unknown messages may hold addresses or keys and are withheld. */
export function syncErrorMessage(error: unknown): string {
  if (isDeviceFull(error)) return "本机存储空间不足，请清理后重试。";
  const isForAuthor =
    error instanceof SyncPendingWriteError ||
    error instanceof QuillmereError ||
    (error instanceof Error && SHOWN_MESSAGES.has(error.message));
  return isForAuthor ? error.message : "同步未完成，请检查连接、作品保存状态后重试。";
}

/** In the words of Android and of browsers, which storage errors keep as their cause. */
function isDeviceFull(error: unknown): boolean {
  if (!(error instanceof Error) || error instanceof SyncPendingWriteError) return false;
  const text = `${error.name} ${error.message}`;
  return /ENOSPC|No space left|QuotaExceeded/i.test(text) || isDeviceFull(error.cause);
}

const SHOWN_MESSAGES: ReadonlySet<string> = new Set([
  ...SYNC_INITIALIZATION_ERRORS,
  "网盘账号或应用密码不正确。",
  "没有访问该同步目录的权限。",
  "服务器不支持所需的 WebDAV 操作。",
  "文件超过网盘允许的大小。",
  "网盘请求过于频繁，请稍后重试。",
  "网盘空间不足，请清理后重试。",
  "连接网盘超时，请重试。",
  "无法连接网盘，请检查网络和服务器地址。",
  "同步已取消。",
  "无法解析网盘服务器地址，请检查地址和 DNS 设置。",
  "网盘安全证书验证失败，请检查服务器证书和系统时间。",
  "无法通过代理连接网盘，请检查系统代理设置。",
  "网盘连接被拒绝或中断，请检查网络后重试。",
  "网盘重定向地址不安全，请填写服务商提供的 HTTPS WebDAV 直连地址。",
  "网盘重定向次数过多，请检查服务器地址。",
  "浏览器无法读取网盘重定向，请在手机 App 中连接。",
  "同步文件超过安全读取限制。",
  "网盘读写验证失败。",
  "请填写有效的 HTTPS 地址、账号和同步目录。",
  "请先连接网盘。",
  "请先建立或加入同步空间。",
  "请填写应用密码。",
  "请在连接设置中重新填写应用密码。",
  "同步正在进行，请稍候。",
  "作品正在生成或保存，请完成后再同步。",
  "正文保存失败，请先保存后同步。",
  "正文已发生新修改，请重新同步。",
  "请先连接并选择同步空间。",
  "同步空间不存在，请重新选择。",
  "修改连接请重新验证网盘。",
  "作品仍有未完成的写入，请先恢复。",
  "此作品不可读，已暂停写入。",
  "同步目标已变化。",
  "同步目标目录已被占用。",
  "本机存在重复的作品身份，请先处理后同步。",
]);
