/*
 * Joins the bar of two triggers with the sheets that they open, one for the work and one for its
 * document. The single state `picker` names the open sheet, so two can't be open at once. A choice
 * goes to the caller as an id, and the new labels and selection come back as props.
 */
import { useState } from "react";
import { ConversationContextBar } from "./conversation-context-bar";
import { ConversationContextPickerModal } from "./conversation-context-picker-modal";
import { type BookOption, toPickerOption } from "./conversation-workspace-context";
import type { StageNode } from "./stage-tree";

interface ConversationContextSelectorProps {
  readonly bookTitle: string;
  readonly bookOptions: readonly BookOption[];
  readonly selectedBookId: string | null;
  readonly stageLabel: string;
  readonly stageTree: readonly StageNode[];
  readonly selectedDocumentId: string | null;
  /** Prevents opening a picker; one that is open stays open. */
  readonly disabled: boolean;
  /**
   * Gets the project id, which `toPickerOption` has put in as the option's id.
   */
  readonly onSelectBook: (projectId: string) => void;
  readonly onSelectStage: (documentId: string) => void;
}

/** Chooses the work and the document of a new conversation. */
export function ConversationContextSelector({
  bookTitle,
  bookOptions,
  selectedBookId,
  stageLabel,
  stageTree,
  selectedDocumentId,
  disabled,
  onSelectBook,
  onSelectStage,
}: ConversationContextSelectorProps) {
  // A sheet is open while it is mounted, so null closes it and also discards what it held, such as
  // the expanded branches of the tree.
  const [picker, setPicker] = useState<"book" | "stage" | null>(null);
  // The modal calls this after it has reported a choice, so the caller's handler is invoked before
  // the sheet goes away.
  const close = () => setPicker(null);
  return (
    <>
      <ConversationContextBar
        disabled={disabled}
        primary={{
          icon: "book",
          label: bookTitle,
          selectionName: "书籍",
          expanded: picker === "book",
          onPress: () => setPicker("book"),
        }}
        secondary={{
          icon: "sparkles",
          label: stageLabel,
          selectionName: "具体阶段",
          expanded: picker === "stage",
          onPress: () => setPicker("stage"),
        }}
      />
      {picker === "book" && (
        <ConversationContextPickerModal
          icon="book"
          title="选择书籍"
          subtitle="切换前会先保存当前正文与对话"
          options={bookOptions.map(toPickerOption)}
          selectedId={selectedBookId}
          onSelect={onSelectBook}
          onClose={close}
        />
      )}
      {picker === "stage" && (
        <ConversationContextPickerModal
          icon="sparkles"
          title="选择具体阶段"
          subtitle={`${bookTitle}的可用剧情与写作结构`}
          treeOptions={stageTree}
          selectedId={selectedDocumentId}
          onSelect={onSelectStage}
          onClose={close}
        />
      )}
    </>
  );
}
