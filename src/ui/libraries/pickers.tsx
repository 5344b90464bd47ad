/*
 * Two picker sheets for moving between library documents: one lists the libraries of a kind, the
 * other the entries of the open library. Both turn a pressed row back into a LibrarySelection and
 * hand it on, and LibraryContextPickers then opens it unless it is disabled. The rows come from
 * the library tree in the store, by way of the choice helpers.
 */
import type { CatalogDomain } from "@/domain/catalog/kinds";
import type { LibrarySelection } from "@/domain/catalog/library/selection";
import { useAppStore } from "@/ui/app-store";
import { ConversationContextPickerModal } from "@/ui/workspace/context/conversation-context-picker-modal";
import type { PickerSheetProps } from "@/ui/workspace/context/picker-sheet";
import {
  LIBRARY_WORDS,
  libraryChoices,
  libraryEntryChoices,
  libraryTreeOf,
  selectedLibraryEntry,
} from "./choices";
import { useOpenLibrary } from "./use-open-library";

/** The open library document, as the pickers name it. */
export interface LibraryConversationContext {
  readonly selection: LibrarySelection;
  readonly title: string;
  readonly documentTitle: string;
}

interface LibraryContextPickersProps {
  readonly context: LibraryConversationContext;
  readonly picker: "library" | "entry";
  /** A choice then only closes the sheet. */
  readonly disabled: boolean;
  readonly onClose: () => void;
}

/** The sheet for another library of the same kind, or for another entry of this one. */
export function LibraryContextPickers({
  context,
  picker,
  disabled,
  onClose,
}: LibraryContextPickersProps) {
  const { selection, title } = context;
  const { entries, selectedEntry } = useLibraryContextOptions(selection);
  const openLibrary = useOpenLibrary("暂时无法切换，请稍后重试。");
  const words = LIBRARY_WORDS[selection.domain];
  // Both sheets end here. The guard sits in the handler, so the rows stay visible and can still be
  // pressed while disabled.
  const open = (chosen: LibrarySelection) => {
    if (!disabled) void openLibrary(chosen);
  };

  // The hooks above have to run before this branch, since React needs the same hooks in the same
  // order when picker changes.
  if (picker === "library") {
    return (
      <LibraryPicker
        domain={selection.domain}
        title={`选择${words.library}`}
        onSelect={open}
        onClose={onClose}
      />
    );
  }
  // The rows carry tree node ids, not entry ids, so the pressed id is looked up again. A node
  // without an entryId gives null, which selects the library's overview.
  return (
    <ConversationContextPickerModal
      icon="file"
      title={`选择${words.entry}`}
      subtitle={`${title}的库介绍与可用条目`}
      options={entries.map(({ id, label, nodeType, readOnly = false }) => ({
        id,
        label,
        readOnly,
        detail: nodeType === "overview" ? "资料库介绍" : words.entry,
      }))}
      selectedId={selectedEntry?.id ?? null}
      onSelect={(id) =>
        open({ ...selection, entryId: entries.find((node) => node.id === id)?.entryId ?? null })
      }
      onClose={onClose}
    />
  );
}

/**
 * Finds the library's node in the tree of its domain and lists the entries below it. If the tree
 * doesn't hold the library, the entry helper receives undefined.
 */
export function useLibraryContextOptions(selection: LibrarySelection) {
  const tree = useAppStore((app) => libraryTreeOf(app, selection.domain));
  const current = libraryChoices(tree).find(({ libraryId }) => libraryId === selection.libraryId);
  const entries = libraryEntryChoices(current?.node);
  return { entries, selectedEntry: selectedLibraryEntry(entries, selection) };
}

interface LibraryPickerProps extends Omit<PickerSheetProps, "subtitle"> {
  readonly domain: CatalogDomain;
  readonly emptyText?: string;
  /** Gets the chosen library's overview. */
  readonly onSelect: (selection: LibrarySelection) => void;
}

export function LibraryPicker({ domain, onSelect, ...sheet }: LibraryPickerProps) {
  const choices = libraryChoices(useAppStore((app) => libraryTreeOf(app, domain)));
  // Undefined while no library is open; then no row is marked.
  const openId = useAppStore((app) => app.libraryWorkspace?.document.selection.libraryId);
  // A library in two groups has one node id, so the rows go by position.
  const options = choices.map(({ node: { label, readOnly = false }, detail }, index) => ({
    id: String(index),
    label,
    detail,
    readOnly,
  }));
  // The sheet props are spread first, so the props set here win. A library listed at rows 1 and 4
  // is marked at row 1, the first match; with no match findIndex gives -1, and options[-1] is
  // undefined, so selectedId becomes null.
  return (
    <ConversationContextPickerModal
      {...sheet}
      icon={LIBRARY_WORDS[domain].icon}
      subtitle="切换前会先保存当前正文与对话"
      options={options}
      selectedId={options[choices.findIndex(({ libraryId }) => libraryId === openId)]?.id ?? null}
      onSelect={(id) => {
        // Undoes the String(index) above: row "2" reads choices[2]. An id without a choice gives
        // undefined and selects nothing.
        const libraryId = choices[Number(id)]?.libraryId;
        if (libraryId !== undefined) onSelect({ domain, libraryId, entryId: null });
      }}
    />
  );
}
