/*
 * Holds the fixed texts of the two managed model pages and turns models and quotas into display
 * strings. The functions are pure apart from locale formatting, and missing numbers appear as one
 * shared dash.
 */
import { isUsable, type ManagedSource, managedModels } from "@/domain/models/managed/config";
import type { SiteQuota } from "@/domain/models/managed/quota";
import {
  type CustomModelConfig,
  isSelectableModel,
  type ModelSettings,
} from "@/domain/models/settings";

export const PAGE_TEXTS = {
  free: {
    title: "免费模型",
    caption: "Quillmere 免费模型",
    introduction:
      "免费模型在这里统一管理，启用后可在聊天选择器中使用。刷新列表获取最新目录，新加入的免费模型默认关闭。",
    listTitle: "可配置模型",
    empty: "当前没有可配置的免费模型。",
  },
  site: {
    title: "官方小站模型",
    caption: "Quillmere 官方小站",
    introduction: "连接官方小站，管理模型密钥、可用模型和账户额度。",
    listTitle: "小站提供模型",
    empty: "添加模型密钥后，小站提供的模型会在这里出现。",
  },
} as const;

const UNKNOWN = "—";

export function enabledModelsSummary(settings: ModelSettings, source: ManagedSource): string {
  // Counts by isSelectableModel, not by the enabled flag alone.
  return `${managedModels(settings, source).filter(isSelectableModel).length} 个已启用`;
}

export function modelStatus(model: CustomModelConfig): string {
  // The order matters: a retired model is reported as retired even if it is still enabled or no
  // longer usable.
  if (model.managed?.retired) return "已下架";
  if (!isUsable(model)) return "暂不可用";
  return model.managed?.enabled ? "已启用" : "未启用";
}

/** Null for a model without prices. */
export function priceLine({ managed }: CustomModelConfig): string | null {
  const prices = [managed?.input, managed?.output, managed?.cache];
  if (prices.every((price) => price === undefined)) return null;
  // One known price is enough for a line; the gaps become dashes. With an input price of 2 alone,
  // it reads "输入 2 / 输出 — / 缓存 —".
  const [input, output, cache] = prices.map((price) => price ?? UNKNOWN);
  return `输入 ${input} / 输出 ${output} / 缓存 ${cache}（每百万 Token）`;
}

export function quotaTexts(quota: SiteQuota | null, hasKey: boolean) {
  // An unlimited quota takes precedence over whatever total is stored with it.
  const total = quota?.unlimited ? "无限" : amountText(quota?.total);
  return {
    remaining: quota?.unlimited ? "无限额度" : amountText(quota?.remaining),
    used: `已使用 ${amountText(quota?.used)} / ${total}`,
    time: quota
      ? `查询于 ${new Date(quota.queriedAt).toLocaleString("zh-CN")}`
      : `${hasKey ? "点击“查询额度”" : "添加密钥后"}可查询服务端额度。`,
  };
}

export function usedPercent({ used, total }: SiteQuota): number {
  // A zero or absent total gives 0 and avoids a division by zero. 30 of 40 gives 75, while 50 of
  // 40 is capped at 100 so the bar stays inside its track.
  return total ? Math.min(100, (used / total) * 100) : 0;
}

function amountText(amount: number | null | undefined): string {
  // Only null and undefined become the dash; an amount of 0 is shown as "0".
  return amount?.toLocaleString("zh-CN", { maximumFractionDigits: 4 }) ?? UNKNOWN;
}
