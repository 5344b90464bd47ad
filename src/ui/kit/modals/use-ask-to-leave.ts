import { useContext, useState } from "react";
import { useConfirm } from "./confirm-dialog";
import { UnsavedTextContext } from "./unsaved-text";

/** For the buttons that take the forms of a window away. With unsaved text, they ask first. */
export function useAskToLeave(): (leave: () => void) => void {
  return useLeaveUnlessUnsaved(useContext(UnsavedTextContext));
}

/** For a full page: the marks of its unsaved text, and what closes it once the author agrees. */
export function useGuardedClose(onClose: () => void) {
  const [marks] = useState(() => new Set<symbol>());
  const leave = useLeaveUnlessUnsaved(marks);
  return { marks, close: () => leave(onClose) };
}

function useLeaveUnlessUnsaved(marks: ReadonlySet<symbol> | null) {
  const dropForm = useDropForm();
  return (leave: () => void) => dropForm(Boolean(marks?.size), leave);
}

/** Does what takes a form away; once something was typed there, only if the author agrees. */
export function useDropForm(): (isTyped: boolean, drop: () => void) => void {
  const confirmDrop = useConfirmDrop();
  return (isTyped, drop) => {
    if (isTyped) void confirmDrop().then((drops) => drops && drop());
    else drop();
  };
}

function useConfirmDrop(): () => Promise<boolean> {
  const confirm = useConfirm();
  return () =>
    confirm({
      title: "放弃未保存的填写？",
      message: "填写的内容尚未保存，离开后需要重新填写。",
      confirmLabel: "放弃填写",
      destructive: true,
    });
}
