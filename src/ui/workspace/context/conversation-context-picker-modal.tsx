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
  /** Takes the place of the options. */
  readonly treeOptions?: readonly StageNode[];
  readonly treeVariant?: StageTreeVariant;
}

/**
 * A sheet from which the author chooses a work or a document, open as long as it is mounted. It
 * closes itself after a choice, unless that only led to a further level.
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
          key={sheet.title} // each level begins at its own choice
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
