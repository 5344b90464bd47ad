/*
 * Fills the generic create button with the types of work and with a title dialog. The chosen
 * option's type passes through renderDialog to the dialog, and comes back out with the title as
 * one request.
 */
import type { WorkspaceType } from "@/domain/core/workspace-records";
import { CreateButton } from "./create-button";
import { WorkspaceTitleDialog } from "./title-dialog";
import { workspaceTypeLabels } from "./type-labels";

/**
 * The title arrives trimmed and not empty, because the title dialog submits nothing else.
 */
export interface WorkspaceCreateRequest {
  readonly workspaceType: WorkspaceType;
  readonly title: string;
}

interface WorkspaceCreateMenuProps {
  /**
   * Goes to the button and to the menu rows, so it also takes effect while the menu is open.
   */
  readonly disabled?: boolean;
  /** A small button beside a heading, or a row of its own. */
  readonly presentation?: "icon" | "row";
  readonly onCreateWorkspace: (request: WorkspaceCreateRequest) => void;
}

/**
 * The literal types kept by "as const" let each type index the label table and serve as a
 * WorkspaceType.
 */
const WORK_TYPES = [
  { type: "short", icon: "edit", description: "人物、剧情与分节正文" },
  { type: "script", icon: "message", description: "人物、剧情与分集剧本" },
  { type: "long", icon: "book", description: "世界、人物、章节与连续性" },
] as const;

/** The button that creates a work: a menu for its type, then a dialog for its name. */
export function WorkspaceCreateMenu({
  disabled = false,
  presentation = "icon",
  onCreateWorkspace,
}: WorkspaceCreateMenuProps) {
  return (
    <CreateButton
      label={presentation === "row" ? "新建书籍" : "新建作品"}
      presentation={presentation}
      disabled={disabled}
      menu={{
        heading: "新建创作空间",
        label: "选择作品类型",
        closeLabel: "关闭新建作品菜单",
        options: WORK_TYPES.map((option) => ({
          ...option,
          label: workspaceTypeLabels[option.type],
        })),
        disabled,
      }}
      renderDialog={({ type: workspaceType }, close) => (
        <WorkspaceTitleDialog
          workspaceType={workspaceType}
          onCancel={close}
          onSubmit={(title) => {
            // Closes first and waits for no result, so the dialog can't show a failure.
            close();
            onCreateWorkspace({ workspaceType, title });
          }}
        />
      )}
    />
  );
}
