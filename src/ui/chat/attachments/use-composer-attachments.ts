import { useEffect, useEffectEvent, useRef, useState } from "react";
import {
  type AttachmentPickKind,
  type PromptAttachment,
  validatePromptAttachments,
} from "@/domain/conversation/attachments/attachments";
import { toAppError } from "@/domain/core/app-error";
import { useAppStore } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { useMounted } from "@/ui/kit/use-mounted";

type Attachments = readonly PromptAttachment[];

/** Resolves when the run has ended; false when nothing was sent. */
export type SendWithAttachments = (attachments: Attachments) => Promise<boolean>;

/** The attachments of the message being written. They live as long as the composer. */
export function useComposerAttachments(active: boolean) {
  const { showError } = useAppToast();
  const pickPromptAttachments = useAppStore((app) => app.pickPromptAttachments);
  const [items, setItems] = useState<Attachments>([]);
  const [picking, setPicking] = useState(false);
  // A pick or a send ends much later than it began, and must then see the newest values.
  const latest = useRef({ items, active, picking: false, sending: false });
  const mounted = useMounted();
  useEffect(() => {
    latest.current.active = active;
  }, [active]);
  useHistoryNotice(active);

  const replaceItems = (next: Attachments) => {
    latest.current.items = next;
    setItems(next);
  };
  const report = (failure: unknown) => {
    if (mounted.current) showError(toAppError(failure).message);
  };
  const add = (picked: Attachments) => {
    if (picked.length === 0 || !latest.current.active) return;
    replaceItems(validatePromptAttachments([...latest.current.items, ...picked]));
  };
  const remove = (id: string) =>
    replaceItems(latest.current.items.filter((item) => item.id !== id));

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
    const taken = latest.current.items;
    replaceItems([]);
    const wasSent = await onSend(taken).catch((failure) => {
      report(failure);
      return false;
    });
    latest.current.sending = false;
    if (!wasSent) replaceItems([...taken, ...latest.current.items]);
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
