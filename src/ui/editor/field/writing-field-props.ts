import type { RefObject } from "react";
import type { EditedText } from "@/ui/editor/edited-text";
import type { EditorInput } from "@/ui/editor/input";
import type { TextRange } from "@/ui/editor/text-range";
import type { ReadingPosition } from "@/ui/editor/viewport/use-document-viewport-sync";
import type { ReadingTextStyle } from "@/ui/theme/reading-typography";
import type { TapToTypeProps } from "./use-editor-tap-to-focus";

export interface WritingFieldProps {
  readonly inputRef: RefObject<EditorInput | null>;
  readonly text: EditedText;
  readonly editable: boolean;
  readonly label: string;
  readonly hint: string;
  readonly placeholder: string;
  readonly reading: ReadingTextStyle;
  readonly tapToType: TapToTypeProps;
  /** Returns whether the text was accepted. A field that knows its new selection passes it too. */
  readonly onChangeText: (text: string, selection?: TextRange) => boolean;
  readonly onChangeSelection: (selection: TextRange) => void;
  readonly onScrollTo: (offset: number) => void;
  readonly position: ReadingPosition;
  /** Don't restore the reading position, because a match or a selection request sets it. */
  readonly skipRestore: boolean;
  readonly onUndo: () => void;
  readonly onRedo: () => void;
}
