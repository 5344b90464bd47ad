/*
 * Loads, edits and saves the long-lived writing context of one short work. The outer panel owns
 * loading, the truncation warning and the save, while the inner editor holds the draft and decides
 * when saving is possible. The editor is mounted only after the content has loaded, because it
 * takes its initial draft from it. A save of a truncated text needs confirmation, since only its
 * beginning was shown.
 */
import { useEffect, useState } from "react";
import { isChangeInProgress } from "@/application/busy-flags";
import {
  BOOK_WRITING_CONTEXT_MAX_CHARACTERS,
  bookWritingContextCharacterCount,
} from "@/domain/books/writing-contexts";
import { currentState, useAppStore } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useConfirm } from "@/ui/kit/modals/confirm-dialog";
import { useUnsavedText } from "@/ui/kit/modals/unsaved-text";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { StructureIntro } from "@/ui/structure/intro";
import { StructureLoading } from "@/ui/structure/loading";
import { StructurePage } from "@/ui/structure/page";
import { useStoredStructure } from "@/ui/structure/use-stored-structure";
import { WritingContextField } from "@/ui/structure/writing-context-field";
import type { BookTarget } from "./target";

/**
 * Shared with the dialog's tab bar, so the tab and the panel use the same name. Any type but
 * "script" gets the short story label.
 */
export function writingContextLabel({ workspaceType }: Pick<BookTarget, "workspaceType">): string {
  return workspaceType === "script" ? "剧本上下文" : "短篇上下文";
}

interface WorkspaceWritingContextPanelProps {
  readonly target: BookTarget;
}

/** Edits the writing context that agents receive before every turn on a short work. */
export function WorkspaceWritingContextPanel({ target }: WorkspaceWritingContextPanelProps) {
  const { projectId, workspaceType } = target;
  const label = writingContextLabel(target);
  const { showWarning } = useAppToast();
  const confirm = useConfirm();
  const { snapshot, pending, change } = useStoredStructure({
    read: () => currentState().loadWorkspaceWritingContext(projectId, workspaceType),
    unreadable: `无法读取${label}。`,
    refused: `${label}保存失败。`,
  });

  // Counts as not truncated while loading, so the warning waits for the snapshot.
  const isTruncated = snapshot?.truncated ?? false;
  // An effect keeps the toast out of rendering. Typing in the editor doesn't repeat it, as the
  // draft isn't among the dependencies.
  useEffect(() => {
    if (!isTruncated) return;
    showWarning(`${label}过长，当前只显示前 ${BOOK_WRITING_CONTEXT_MAX_CHARACTERS} 个字符。`);
  }, [isTruncated, label, showWarning]);

  const save = async (text: string) => {
    const dropsRest = {
      title: "删除没有显示的部分？",
      message: `原来的${label}超过 ${BOOK_WRITING_CONTEXT_MAX_CHARACTERS} 个字符，这里只显示了开头。保存后只留下这里的内容，其余部分无法找回。`,
      confirmLabel: "保存并删除其余",
      destructive: true,
    };
    // The question is asked only for a truncated text, as saving replaces the whole context with
    // what is in the editor. Declining returns before the write and keeps the draft.
    if (isTruncated && !(await confirm(dropsRest))) return;
    await change(
      () => currentState().saveWorkspaceWritingContext(projectId, workspaceType, text),
      `${label}已保存。`,
    );
  };

  if (snapshot === null) return <StructureLoading text={`正在读取${label}…`} />;
  return (
    <WritingContextEditor
      label={label}
      stored={snapshot.content}
      saving={pending}
      onSave={(text) => void save(text)}
    />
  );
}

interface WritingContextEditorProps {
  readonly label: string;
  readonly stored: string;
  readonly saving: boolean;
  readonly onSave: (text: string) => void;
}

function WritingContextEditor({ label, stored, saving, onSave }: WritingContextEditorProps) {
  const busy = useAppStore(isChangeInProgress);
  // The stored text only seeds the draft. If it changes later, the draft stays as typed and is
  // compared with the new value.
  const [draft, setDraft] = useState(stored);
  // The same comparison disables the save button, so an untouched text, even a truncated one,
  // can't be written back.
  useUnsavedText(draft !== stored);
  // The domain's own counter is used instead of the string length, so the displayed count and the
  // save check agree. The limit is inclusive: a count equal to the maximum can still be saved.
  const count = bookWritingContextCharacterCount(draft);
  return (
    <StructurePage>
      <StructureIntro
        title={label}
        description="这里保存本作品长期有效的创作方法与约束。智能体每轮发送前都会读取本项目的 AGENTS.md。"
      />
      <WritingContextField
        label="作品上下文"
        accessibilityLabel={`${label}内容`}
        placeholder={`介绍${label}长期有效的创作方法与约束…`}
        text={draft}
        count={count}
        maxCount={BOOK_WRITING_CONTEXT_MAX_CHARACTERS}
        editable={!busy}
        onChange={setDraft}
      />
      <AppButton
        label={`保存${label}`}
        disabled={busy || draft === stored || count > BOOK_WRITING_CONTEXT_MAX_CHARACTERS}
        loading={saving}
        onPress={() => onSave(draft)}
      />
    </StructurePage>
  );
}
