/*
 * Asks for confirmation before a conversation is deleted and says what will be lost. Two hooks ask
 * the store how far the deletion reaches and how many waiting changes go with it. Both answers
 * start as null, and the delete button stays disabled until both are there. A failed lookup also
 * ends in a warning text, so it does not lock the button for good. The deletion itself is left to
 * onConfirm.
 */
import { useEffect, useState } from "react";
import { Text } from "react-native";
import type { DeletionReach } from "@/domain/conversation/sessions";
import { useAppStore } from "@/ui/app-store";
import { FormActions } from "@/ui/kit/forms/actions";
import { DialogCard, useDialogStyles } from "@/ui/kit/modals/dialog-card";
import type { ConversationHistoryItem } from "./items";

interface ConversationDeleteDialogProps {
  readonly item: ConversationHistoryItem;
  readonly disabled: boolean;
  readonly pending: boolean;
  readonly onConfirm: () => void;
  readonly onClose: () => void;
}

export function ConversationDeleteDialog({
  item,
  disabled,
  pending,
  onConfirm,
  onClose,
}: ConversationDeleteDialogProps) {
  const styles = useDialogStyles();
  const lossNote = useLossNote(item.id);
  const reach = useDeletionReach(item.id);
  // While the reach is unknown, the note for this device fills the space. The button is still
  // disabled then, so nobody can confirm on the strength of that text.
  return (
    <DialogCard
      title="删除对话？"
      closeLabel="取消删除对话"
      onClose={onClose}
      actions={
        <FormActions
          confirmLabel="删除对话"
          tone="danger"
          disabled={disabled || lossNote === null || reach === null}
          pending={pending}
          onConfirm={onConfirm}
          onCancel={onClose}
        />
      }
    >
      <Text numberOfLines={3} style={styles.description}>
        {item.title}
      </Text>
      <Text style={styles.dangerText}>
        {REACH_NOTES[reach ?? "this device"]}
        {lossNote}
        {item.current && "删除后将开始一个新对话。"}
      </Text>
    </DialogCard>
  );
}

/**
 * Keyed by the type, so a new kind of reach does not compile until it has a note.
 */
const REACH_NOTES: Readonly<Record<DeletionReach, string>> = {
  "this device": "对话记录将被永久删除，已写入作品的正文会保留。",
  "all devices": "对话记录将被永久删除，同步了对话的其他设备上也会删除。已写入作品的正文会保留。",
  "this device for now":
    "本机无法读取的记录将被删除。其他设备上如有这个对话，会保留，并在同步时取回。已写入作品的正文会保留。",
};

/** Null until it is known. */
function useDeletionReach(sessionId: string): DeletionReach | null {
  const readReach = useAppStore((app) => app.conversationDeletionReach);
  const [reach, setReach] = useState<DeletionReach | null>(null);
  useEffect(() => {
    // Where sync's records can't be read, the warning is the safe answer.
    readReach(sessionId).then(setReach, () => setReach("all devices"));
  }, [readReach, sessionId]);
  return reach;
}

/** What goes with a conversation beside its messages; null until that is known. */
function useLossNote(sessionId: string): string | null {
  const countWaitingChanges = useAppStore((app) => app.countWaitingChanges);
  const [note, setNote] = useState<string | null>(null);
  useEffect(() => {
    // A count of 0 still sets a string and not null, which tells the dialog that the answer has
    // come. If counting fails, the warning is shown without a number.
    countWaitingChanges(sessionId).then(
      (count) =>
        setNote(count > 0 ? `其中 ${count} 项待审阅的修改也会丢弃，要保留请先打开对话处理。` : ""),
      () => setNote("其中待审阅的修改也会丢弃。"),
    );
  }, [countWaitingChanges, sessionId]);
  return note;
}
