/*
 * Offers the spaces first and then the works or libraries of the chosen one, with a single piece
 * of local state deciding which picker is rendered. Null stands for the first level, and going
 * back from either second level sets it to null again. Works are opened through useTextSwitch and
 * libraries through useOpenLibrary, while the parent decides how long the sheet stays mounted.
 */
import { useState } from "react";
import { openLibrarySelection } from "@/application/libraries/state";
import type { CatalogDomain } from "@/domain/catalog/kinds";
import { useAppStore } from "@/ui/app-store";
import { LIBRARY_WORDS, libraryChoices, libraryDomainLabel } from "@/ui/libraries/choices";
import { LibraryPicker } from "@/ui/libraries/pickers";
import { useOpenLibrary } from "@/ui/libraries/use-open-library";
import { ConversationContextPickerModal } from "@/ui/workspace/context/conversation-context-picker-modal";
import {
  conversationBookOptions,
  toPickerOption,
} from "@/ui/workspace/context/conversation-workspace-context";
import { useTextSwitch } from "./use-text-switch";

type Space = "workspace" | CatalogDomain;

interface SpaceSwitcherSheetProps {
  /** The space of the page that opened the sheet. */
  readonly current: Space;
  readonly onClose: () => void;
}

const SUBTITLE = "切换前会先保存当前正文与对话";
/**
 * Also used to narrow the picker's plain string id to a domain: an id that is not in this list
 * counts as the workspace.
 */
const LIBRARY_SPACES = ["skill", "material"] as const;

/** A two-level picker: the app's spaces, then the works or libraries of the chosen one. */
export function SpaceSwitcherSheet({ current, onClose }: SpaceSwitcherSheetProps) {
  const trees = useAppStore((app) => app.workspaceTrees);
  const open = useAppStore((app) => app.activeDocument);
  const skill = useAppStore((app) => app.skillLibraryTree);
  const material = useAppStore((app) => app.materialLibraryTree);
  const openLibraryId = useAppStore((app) => openLibrarySelection(app)?.libraryId);
  const { openWork } = useTextSwitch("无法切换作品，请稍后重试。");
  const openLibrary = useOpenLibrary("暂时无法打开资料库，请稍后重试。");
  // Starts at the list of spaces on each mount, whatever `current` is.
  const [space, setSpace] = useState<Space | null>(null);
  const back = () => setSpace(null);

  // Needed on both levels: the first shows the number of works, the second lists them.
  const works = conversationBookOptions(trees, open);
  if (space === null) {
    const libraries = LIBRARY_SPACES.map((id) => {
      const { library: label, icon } = LIBRARY_WORDS[id];
      // The domain id picks its own tree from the record, so each row counts only the libraries of
      // its domain.
      const count = libraryChoices({ skill, material }[id]).length.toLocaleString();
      return { id, label, icon, detail: `${count} 个${label}`, drillDown: true };
    });
    const detail = `${works.length.toLocaleString()} 部作品`;
    return (
      <ConversationContextPickerModal
        icon="book"
        title="切换空间"
        subtitle={SUBTITLE}
        options={[{ id: "workspace", label: "创作空间", detail, drillDown: true }, ...libraries]}
        selectedId={current}
        onSelect={(id) => setSpace(LIBRARY_SPACES.find((domain) => domain === id) ?? "workspace")}
        onClose={onClose}
      />
    );
  }
  if (space !== "workspace") {
    return (
      <LibraryPicker
        domain={space}
        title={libraryDomainLabel(space)}
        emptyText={`还没有可用的${libraryDomainLabel(space)}。`}
        onSelect={(selection) => {
          // The library that is already open is not opened again. With none open the id is
          // undefined, so any choice goes through.
          if (selection.libraryId !== openLibraryId) void openLibrary(selection);
        }}
        onBack={back}
        onClose={onClose}
      />
    );
  }
  // The open work is marked only when the sheet was opened from the workspace; from a library page
  // none is marked, although a work may still be open.
  return (
    <ConversationContextPickerModal
      icon="book"
      title="创作空间"
      subtitle={SUBTITLE}
      emptyText="还没有作品，可从侧栏新建。"
      options={works.map(toPickerOption)}
      selectedId={current === "workspace" ? (open?.projectId ?? null) : null}
      onSelect={(projectId) => void openWork(projectId)}
      onBack={back}
      onClose={onClose}
    />
  );
}
