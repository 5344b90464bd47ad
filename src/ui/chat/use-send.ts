import { useState } from "react";
import { Keyboard } from "react-native";
import { isBlocked } from "@/application/busy-flags";
import { failureMessage, type Outcome } from "@/application/outcome";
import type { PromptAttachment } from "@/domain/conversation/attachments/attachments";
import { currentState } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";

interface SendOptions {
  readonly draft: string;
  readonly enabled: boolean;
  setDraft(text: string): void;
  /** Puts back a text that could not be sent, unless a newer one was typed meanwhile. */
  restoreDraft(text: string): void;
  sendPrompt(prompt: string, attachments: readonly PromptAttachment[]): Promise<Outcome>;
}

/** The composer's send. `followRequest` rises whenever the list should go to its end. */
export function useSend({ draft, enabled, setDraft, restoreDraft, sendPrompt }: SendOptions) {
  const { showError, showWarning } = useAppToast();
  const [followRequest, setFollowRequest] = useState(0);
  const follow = () => setFollowRequest((count) => count + 1);

  const send = async (attachments: readonly PromptAttachment[]) => {
    const prompt = draft.trim();
    if ((prompt === "" && attachments.length === 0) || !enabled) return false;
    if (isBlocked(currentState(), "prompt")) {
      showWarning("正在同步或保存其他内容，完成后即可发送。");
      return false;
    }
    Keyboard.dismiss();
    setDraft("");
    follow();
    const outcome = await sendPrompt(prompt, attachments).catch((failure) => {
      restoreDraft(prompt);
      throw failure;
    });
    if (outcome.status === "done") return true;
    restoreDraft(prompt);
    showError(failureMessage(outcome, "消息未发送。"));
    return false;
  };
  return { send, follow, followRequest };
}
