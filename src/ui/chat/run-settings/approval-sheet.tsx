import type { AgentApprovalMode } from "@/domain/agent/run-request";
import { ComposerChoiceModal } from "@/ui/chat/sheets/choice-sheet";
import { APPROVAL_MODE_OPTIONS } from "./labels";

interface ApprovalModeModalProps {
  readonly value: AgentApprovalMode;
  readonly onSelect: (mode: AgentApprovalMode) => void;
  readonly onClose: () => void;
}

export function ApprovalModeModal({ value, onSelect, onClose }: ApprovalModeModalProps) {
  return (
    <ComposerChoiceModal
      title="正文修改权限"
      subtitle="选择下一轮智能体如何处理写入提案"
      closeLabel="关闭审批模式选择"
      options={APPROVAL_MODE_OPTIONS}
      value={value}
      onSelect={(mode) => {
        onSelect(mode);
        onClose();
      }}
      onClose={onClose}
    />
  );
}
