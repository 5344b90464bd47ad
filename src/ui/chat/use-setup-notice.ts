import { useIsFocused } from "expo-router";
import { useEffect } from "react";
import { isSelectableModel } from "@/domain/models/settings";
import { useAppStore } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";

/**
 * Says why nothing can be sent yet, and warns of a run that got only part of its document.
 *
 * The missing model is not announced again after each change to the workspace: there is one toast
 * at a time, and it would replace the one that says how the change ended.
 */
export function useSetupNotice(active: boolean, hasModel: boolean): void {
  const { showInfo, showWarning } = useAppToast();
  const inView = useIsFocused() && active;
  const hasAnyModel = useAppStore((app) => app.modelSettings.models.some(isSelectableModel));
  const contextTruncated = useAppStore((app) => app.contextTruncated);
  const runId = useAppStore((app) => app.activeRunId);

  useEffect(() => {
    if (!inView || hasModel) return;
    showInfo(
      hasAnyModel
        ? "所选模型缺少 API Key，请到设置页完成配置或切换模型。"
        : "请先到设置页新增模型并保存 API Key。",
    );
  }, [inView, hasModel, hasAnyModel, showInfo]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: again for each run
  useEffect(() => {
    if (inView && contextTruncated) showWarning("正文超过 20,000 字符，本次只发送了开头和结尾。");
  }, [inView, contextTruncated, runId, showWarning]);
}
