export function localTime(isoTime: string): string {
  return new Date(isoTime).toLocaleString("zh-CN");
}

export function failureText(failure: unknown, fallback: string): string {
  return (failure instanceof Error && failure.message) || fallback;
}

/** Stands where the author decides what goes to the storage. */
export const READABLE_STORAGE_NOTE =
  "作品、对话和模型的 API Key 以明文保存在网盘里，能打开这个网盘的人都能读到，请只使用自己的网盘。";
