/*
 * Joins the key panel, the quota card and the merge dialog, and connects them to the store. Each
 * action reports its outcome as a toast. The dialog is open as long as the settings object
 * remembered on opening is still the current one, so any replacement of the settings takes it
 * away.
 */
import { useState } from "react";
import type { ModelSettings } from "@/domain/models/settings";
import { currentState, useAppStore } from "@/ui/app-store";
import { SiteModelKeyPanel } from "./key-panel";
import { SiteQuotaMergeDialog } from "./merge-dialog";
import { SiteModelQuotaCard } from "./quota-card";
import { useReport } from "./use-report";

interface SiteAccountProps {
  readonly hasKey: boolean;
  readonly disabled: boolean;
  readonly busy: boolean;
}

/** The author's key for the official site, and its quota. */
export function SiteAccount({ hasKey, disabled, busy }: SiteAccountProps) {
  const settings = useAppStore((app) => app.modelSettings);
  const quota = useAppStore((app) => app.siteModelQuota);
  const report = useReport();
  // The settings when the dialog was opened. With others, another key might receive the quota.
  const [mergeSettings, setMergeSettings] = useState<ModelSettings | null>(null);

  const saveKey = async (key: string) => {
    const outcome = await currentState().refreshManagedModels("site", key);
    report(outcome, "小站密钥已保存，模型列表已更新。");
    // The panel empties its field on true and keeps the typed key on false.
    return outcome.status === "done";
  };
  const merge = async (sourceKey: string) => {
    // The dialog is rendered only while these settings are the ones it was opened with, so the
    // store receives the state the user agreed to.
    const outcome = await currentState().mergeSiteModelQuota(sourceKey, settings);
    // A failure leaves the dialog open for another attempt.
    if (outcome.status !== "done") return report(outcome);
    // Null never equals the settings object, so this closes the dialog.
    setMergeSettings(null);
    report(outcome, `已转入 ¥${outcome.value.transferred}，来源密钥已注销。`);
  };

  return (
    <>
      <SiteModelKeyPanel
        configured={hasKey}
        disabled={disabled}
        busy={busy}
        onSave={saveKey}
        onClear={async () =>
          report(await currentState().clearSiteModelKey(), "小站模型密钥已移除。")
        }
      />
      <SiteModelQuotaCard
        quota={quota}
        hasKey={hasKey}
        disabled={disabled}
        busy={busy}
        onQuery={async () => report(await currentState().querySiteModelQuota(), "额度已更新。")}
        onMerge={() => setMergeSettings(settings)}
      />
      {mergeSettings === settings && (
        <SiteQuotaMergeDialog onMerge={merge} onClose={() => setMergeSettings(null)} />
      )}
    </>
  );
}
