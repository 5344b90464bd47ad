import { useState } from "react";
import { useAppStore } from "@/ui/app-store";
import { ConversationContextPickerModal } from "@/ui/workspace/context/conversation-context-picker-modal";
import {
  conversationBookOptions,
  toPickerOption,
} from "@/ui/workspace/context/conversation-workspace-context";
import { useTextSwitch } from "./use-text-switch";

const SUBTITLE = "切换前会先保存当前正文与对话";

/** A two-level picker: the app's spaces, then the works of the chosen one. */
export function SpaceSwitcherSheet({ onClose }: { readonly onClose: () => void }) {
  const trees = useAppStore((app) => app.workspaceTrees);
  const open = useAppStore((app) => app.activeDocument);
  const { openWork } = useTextSwitch("无法切换作品，请稍后重试。");
  const [space, setSpace] = useState<string | null>(null);

  const works = conversationBookOptions(trees, open);
  if (space === null) {
    const detail = `${works.length.toLocaleString()} 部作品`;
    return (
      <ConversationContextPickerModal
        icon="book"
        title="切换空间"
        subtitle={SUBTITLE}
        options={[{ id: "workspace", label: "创作空间", detail, drillDown: true }]}
        selectedId="workspace"
        onSelect={setSpace}
        onClose={onClose}
      />
    );
  }
  return (
    <ConversationContextPickerModal
      icon="book"
      title="创作空间"
      subtitle={SUBTITLE}
      emptyText="还没有作品，可从侧栏新建。"
      options={works.map(toPickerOption)}
      selectedId={open?.projectId ?? null}
      onSelect={(projectId) => void openWork(projectId)}
      onBack={() => setSpace(null)}
      onClose={onClose}
    />
  );
}
