import { useEffect, useEffectEvent, useRef, useState } from "react";
import {
  type AttachmentPickKind,
  type PromptAttachment,
  validatePromptAttachments,
} from "@/domain/conversation/attachments/attachments";
import { toAppError } from "@/domain/core/app-error";
import { currentState, useAppStore } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { useMounted } from "@/ui/kit/use-mounted";

type Attachments = readonly PromptAttachment[];

/** Resolves when the run has ended; false when nothing was sent. */
export type SendWithAttachments = (attachments: Attachments) => Promise<boolean>;

const NONE: Attachments = [];

/** The attachments of the message being written. They are kept beside its text. */
export function useComposerAttachments(active: boolean, draftKey: string) {
  const { showError } = useAppToast();
  const pickPromptAttachments = useAppStore((app) => app.pickPromptAttachments);
  const items = useAppStore((app) => app.unsentAttachments.get(draftKey) ?? NONE);
  const [picking, setPicking] = useState(false);
  // A pick or a send ends much later than it began, and must then see the newest values.
  const latest = useRef({ active, draftKey, picking: false, sending: false });
  const mounted = useMounted();
  useEffect(() => {
    latest.current.active = active;
    latest.current.draftKey = draftKey;
  }, [active, draftKey]);
  useHistoryNotice(active);

  const newestItems = (key = draftKey) => currentState().unsentAttachments.get(key) ?? NONE;
  const replaceItems = (next: Attachments, key = draftKey) =>
    currentState().setUnsentAttachments(key, next);
  const report = (failure: unknown) => {
    if (mounted.current) showError(toAppError(failure).message);
  };
  const add = (picked: Attachments) => {
    if (picked.length === 0 || !mounted.current || !latest.current.active) return;
    const key = latest.current.draftKey; // the first message has changed it, perhaps
    replaceItems(validatePromptAttachments([...newestItems(key), ...picked]), key);
  };
  const remove = (id: string) => replaceItems(newestItems().filter((item) => item.id !== id));

  const pick = async (kind: AttachmentPickKind) => {
    if (latest.current.picking) return;
    latest.current.picking = true;
    setPicking(true);
    await pickPromptAttachments(kind).then(add).catch(report);
    latest.current.picking = false;
    setPicking(false);
  };

  const send = async (onSend: SendWithAttachments) => {
    if (latest.current.picking || latest.current.sending) return;
    latest.current.sending = true;
    const taken = newestItems();
    replaceItems([]);
    const wasSent = await onSend(taken).catch((failure) => {
      report(failure);
      return false;
    });
    latest.current.sending = false;
    if (!wasSent) replaceItems([...taken, ...newestItems()]);
  };

  return { items, picking, remove, pick, send };
}

/** Warns, for each run that is in view, when it goes without some earlier attachments. */
function useHistoryNotice(active: boolean): void {
  const { showWarning } = useAppToast();
  const runId = useAppStore((app) => app.activeRunId);
  const notice = useAppStore((app) => app.attachmentContextNotice);
  const warn = useEffectEvent((text: string) => showWarning(text));
  useEffect(() => {
    if (active && runId !== null && notice !== null) warn(notice);
  }, [active, runId, notice]);
}
