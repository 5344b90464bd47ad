/*
 * Shows a button that opens the metadata dialog on a snapshot of the current draft. The snapshot
 * also serves as the open flag, and closing discards it.
 */
import { useState } from "react";
import { Keyboard } from "react-native";
import type { LibraryDocument } from "@/domain/catalog/library/management";
import { currentState } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/controls/app-button";
import { METADATA_WORDS } from "./metadata";
import { LibraryMetadataDialog } from "./metadata-dialog";

interface LibraryMetadataActionProps {
  readonly document: LibraryDocument;
  readonly disabled: boolean;
}

/** The button that opens an entry's name and description. */
export function LibraryMetadataAction({ document, disabled }: LibraryMetadataActionProps) {
  // Null means closed. Comparing with null, not by truthiness, lets the dialog open on an empty
  // draft too.
  const [openedOn, setOpenedOn] = useState<string | null>(null);
  return (
    <>
      <AppButton
        inline
        tone="ghost"
        label={METADATA_WORDS[document.selection.domain].title}
        disabled={disabled}
        expanded={openedOn !== null}
        onPress={() => {
          Keyboard.dismiss();
          // Reads the draft when pressed, so this button needn't render again while the user
          // types.
          setOpenedOn(currentState().libraryDraft);
        }}
      />
      {openedOn !== null && (
        <LibraryMetadataDialog
          document={document}
          content={openedOn}
          onClose={() => setOpenedOn(null)}
        />
      )}
    </>
  );
}
