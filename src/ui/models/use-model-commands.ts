/*
 * Stands between the model screens and the store: it asks before a deletion, runs the store's
 * action and shows how it went. The outcome of each store action goes through report, which picks
 * the toast. The state is fetched when a command runs, not when the hook renders, so a command
 * does not work on an old snapshot.
 */
import { failureMessage, type Outcome } from "@/application/outcome";
import { modelRequiresApiKey } from "@/domain/models/readiness";
import { type CustomModelConfig, findModelConfig } from "@/domain/models/settings";
import type { ModelBatchEntry } from "@/domain/models/settings-changes";
import { currentState } from "@/ui/app-store";
import { useConfirm } from "@/ui/kit/modals/confirm-dialog";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import type { ModelLimits } from "./limits/limits";
import { MODELS_BUSY_MESSAGE } from "./messages";

/** The store's model actions with their confirmations and toasts. Saving tells whether it was done. */
export function useModelCommands() {
  const { showSuccess, showError } = useAppToast();
  const confirm = useConfirm();

  // Only "done" counts as success; any other status shows an error and gives false. save and
  // saveLimits hand the boolean to their caller, the other commands drop it.
  const report = (outcome: Outcome, successMessage: string): boolean => {
    if (outcome.status === "done") showSuccess(successMessage);
    else showError(failureMessage(outcome, MODELS_BUSY_MESSAGE));
    return outcome.status === "done";
  };
  const confirmDeletion = (title: string, message: string) =>
    confirm({ title, message, confirmLabel: "删除", destructive: true });

  return {
    async save(config: CustomModelConfig, apiKey?: string, batch?: readonly ModelBatchEntry[]) {
      return report(await currentState().saveModel(config, apiKey, batch), "模型配置已安全保存。");
    },

    async saveLimits(id: string, limits: ModelLimits) {
      const app = currentState();
      const stored = findModelConfig(app.modelSettings, id);
      // A managed model gets the same answer as a missing one. The limits are spread last, so they
      // replace the stored values and leave the other fields alone.
      if (stored && !stored.managed) {
        return report(await app.saveModel({ ...stored, ...limits }), "高级配置已保存。");
      }
      showError("模型已不存在，请重新打开配置。");
      return false;
    },

    async test(config: CustomModelConfig, apiKey?: string) {
      report(await currentState().testModel(config, apiKey), "连接成功，模型返回了有效流式响应。");
    },

    async setDefault({ id }: CustomModelConfig) {
      report(await currentState().setDefaultModel(id), "已设为默认模型。");
    },

    async deleteModel({ id, label }: CustomModelConfig) {
      if (
        await confirmDeletion(
          "删除这个模型？",
          `“${label}”的配置和 API Key 会从模型列表中删除。同步过的 Key 仍以明文留在网盘里；要让它失效，请在服务商处删除该 Key。`,
        )
      ) {
        // The state is fetched after the dialog, which may have been open for a while. Cancelling
        // ends the command without a toast.
        report(await currentState().deleteModel(id), "模型已删除。");
      }
    },

    async deleteKey({ id, label, provider }: CustomModelConfig) {
      // What the user loses depends on whether the provider works without a key.
      const consequence = modelRequiresApiKey(provider)
        ? `删除后，“${label}”将无法发起请求。`
        : `“${label}”将改为不携带已保存密钥连接。`;
      if (await confirmDeletion("删除已保存的 API Key？", consequence)) {
        report(await currentState().deleteApiKey(id), "API Key 已删除。");
      }
    },
  };
}
