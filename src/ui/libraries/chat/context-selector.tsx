/*
 * Shows which library and which entry a conversation is about, as the two parts of a context bar,
 * and mounts a picker for the part that was pressed. The caller owns the context; the only state
 * kept here is which picker is open. The labels are worked out again from the context at each
 * render.
 */
import { useState } from "react";
import { useDelayedFlag } from "@/ui/kit/use-delayed-flag";
import { LIBRARY_WORDS } from "@/ui/libraries/choices";
import {
  LibraryContextPickers,
  type LibraryConversationContext,
  useLibraryContextOptions,
} from "@/ui/libraries/pickers";
import { ConversationContextBar } from "@/ui/workspace/context/conversation-context-bar";

interface LibraryContextSelectorProps {
  readonly context: LibraryConversationContext;
  readonly disabled: boolean;
}

/** Chooses the library and the entry that a new conversation is about. */
export function LibraryContextSelector({ context, disabled }: LibraryContextSelectorProps) {
  // One value for both pickers, so they can never be open together; null unmounts the picker.
  const [picker, setPicker] = useState<"library" | "entry" | null>(null);
  // No entry may match the selection, and the bar then falls back to the document's own title.
  const { selectedEntry } = useLibraryContextOptions(context.selection);
  const words = LIBRARY_WORDS[context.selection.domain];
  return (
    <>
      <ConversationContextBar
        disabled={useDelayedFlag(disabled)}
        primary={{
          icon: words.icon,
          label: context.title,
          selectionName: words.library,
          expanded: picker === "library",
          onPress: () => setPicker("library"),
        }}
        secondary={{
          icon: "file",
          label: selectedEntry?.label ?? context.documentTitle,
          selectionName: words.entry,
          expanded: picker === "entry",
          onPress: () => setPicker("entry"),
        }}
      />
      {picker && (
        <LibraryContextPickers
          context={context}
          picker={picker}
          disabled={disabled}
          onClose={() => setPicker(null)}
        />
      )}
    </>
  );
}
