/*
 * Gives the open chapter a button with a menu to edit or delete it. The outer component decides
 * whether there is a chapter to act on, the inner one holds the menu's anchor, and
 * useChapterActions holds the dialog, its draft and the progress of requests. A press measures the
 * button and opens the menu there; choosing an option closes the menu and has the hook load the
 * chapter, after which the dialog set by the hook is rendered here.
 */
import { useRef, useState } from "react";
import type { View } from "react-native";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import { chapterCardIdForDocument } from "@/domain/novels/changes/chapter-mutations";
import { IconButton } from "@/ui/kit/controls/icon-button";
import { frameInWindow } from "@/ui/kit/frame-in-window";
import { useDelayedFlag } from "@/ui/kit/use-delayed-flag";
import type { WorkspaceMenuAnchor } from "@/ui/workspace/projects/menu-position";
import {
  WorkspaceTreeActionMenu,
  type WorkspaceTreeActionOption,
} from "@/ui/workspace/projects/tree-action-menu";
import { ChapterDeleteDialog } from "./delete-dialog";
import { ChapterEditDialog } from "./edit-dialog";
import { useChapterActions } from "./use-chapter-actions";

interface EditorChapterActionsProps {
  /** Whether the writing page is the one in view. */
  readonly active: boolean;
  readonly selection: WorkspaceDocumentSelection;
}

/** The menu of the chapter whose card or body is open; renders nothing for other documents. */
export function EditorChapterActions({ active, selection }: EditorChapterActionsProps) {
  const { projectId, documentId } = selection;
  // An inactive page counts as having no chapter, which unmounts the inner component and drops its
  // menu, dialog and draft.
  const chapterId = active ? chapterCardIdForDocument(documentId) : null;
  if (chapterId === null) return null;
  return <ChapterActions projectId={projectId} chapterId={chapterId} />;
}

/**
 * The action names are also the dialog kinds that chapter.open accepts, so an option can be passed
 * on as it is.
 */
const OPTIONS: readonly WorkspaceTreeActionOption<"edit" | "delete">[] = [
  { action: "edit", icon: "edit", label: "修改" },
  { action: "delete", icon: "trash", label: "删除", danger: true },
];

interface ChapterActionsProps {
  readonly projectId: string;
  readonly chapterId: string;
}

function ChapterActions({ projectId, chapterId }: ChapterActionsProps) {
  const chapter = useChapterActions(projectId, chapterId);
  const { dialog, locked, pending } = chapter;
  // The button follows the delayed flag, so a press may still get through just after locking;
  // `locked` itself then closes the menu, and chapter.open returns early.
  const looksLocked = useDelayedFlag(locked);
  const buttonRef = useRef<View>(null);
  // The menu is open exactly while this is set.
  const [anchor, setAnchor] = useState<WorkspaceMenuAnchor | null>(null);

  const isWorking = chapter.loading || pending;
  const closeMenu = () => setAnchor(null);
  // Set during render, so React renders again at once with a null anchor; the condition is then
  // false, which ends the repetition.
  if (anchor && (locked || isWorking)) closeMenu();

  const openMenu = async () => {
    // Measured anew on each press, because the button may have moved since the last one.
    if (buttonRef.current) setAnchor(await frameInWindow(buttonRef.current));
  };
  return (
    <>
      <IconButton
        ref={buttonRef}
        compact
        icon="more"
        accessibilityLabel="更多操作"
        busy={isWorking}
        disabled={looksLocked}
        expanded={anchor !== null}
        selected={anchor !== null}
        onPress={() => void openMenu()}
      />
      <WorkspaceTreeActionMenu
        anchor={anchor}
        label="章节更多操作"
        closeLabel="关闭更多操作"
        options={OPTIONS}
        onAction={(action) => {
          closeMenu();
          void chapter.open(action);
        }}
        onClose={closeMenu}
      />
      {dialog?.kind === "edit" && (
        <ChapterEditDialog
          draft={dialog.draft}
          locked={locked}
          pending={pending}
          onEdit={chapter.edit}
          onSave={() => void chapter.save()}
          onClose={chapter.close}
        />
      )}
      {dialog?.kind === "delete" && (
        <ChapterDeleteDialog
          title={dialog.draft.title}
          locked={locked}
          pending={pending}
          onConfirm={() => void chapter.remove()}
          onClose={chapter.close}
        />
      )}
    </>
  );
}
