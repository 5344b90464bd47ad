import type { IconName } from "@/ui/kit/controls/app-icon";
import {
  ConversationContextPickerTree,
  type StageTreeVariant,
} from "./conversation-context-picker-tree";
import { type PickerOption, PickerOptionList } from "./picker-option-list";
import { PickerSheet, type PickerSheetProps } from "./picker-sheet";
import type { StageNode } from "./stage-tree";

interface ConversationContextPickerModalProps extends PickerSheetProps {
  readonly icon: IconName;
  readonly selectedId: string | null;
  /** Gets the id of an option, or of a document in the tree. */
  readonly onSelect: (id: string) => void;
  readonly options?: readonly PickerOption[];
  readonly emptyText?: string;
  /** Shown instead of `options`. */
  readonly treeOptions?: readonly StageNode[];
  readonly treeVariant?: StageTreeVariant;
}

/**
 * A sheet for choosing a work or a document, open while mounted. It closes after a choice, unless
 * the choice drills down a level.
 */
export function ConversationContextPickerModal({
  icon,
  selectedId,
  onSelect,
  options = [],
  emptyText,
  treeOptions,
  treeVariant = "stage",
  ...sheet
}: ConversationContextPickerModalProps) {
  const choose = (id: string) => {
    onSelect(id);
    sheet.onClose();
  };
  return (
    <PickerSheet {...sheet}>
      {treeOptions ? (
        <ConversationContextPickerTree
          key={selectedId}
          nodes={treeOptions}
          variant={treeVariant}
          selectedId={selectedId}
          onSelect={choose}
        />
      ) : (
        <PickerOptionList
          key={sheet.title} // each level scrolls to its own selection
          icon={icon}
          options={options}
          selectedId={selectedId}
          emptyText={emptyText}
          onSelect={({ id, drillDown }) => (drillDown ? onSelect(id) : choose(id))}
        />
      )}
    </PickerSheet>
  );
}
