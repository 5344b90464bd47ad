import { useConfirm } from "@/ui/kit/modals/confirm-dialog";

/** Asks before an agent's saved change is taken back, in a work or a library. */
export function useConfirmUndo(): () => Promise<boolean> {
  const confirm = useConfirm();
  return () =>
    confirm({
      title: "撤销这次修改？",
      message: "内容会恢复到这次修改之前，撤销后不能重做。",
      confirmLabel: "确认撤销",
      destructive: true,
    });
}
