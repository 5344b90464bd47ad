/*
 * Connects two font cards, one for conversations and one for the editor, to the user's
 * preferences. Current values are read from the app store, and the preview styles come from
 * useReadingTypography. A change leaves through onSave as a patch with a single field, so the two
 * cards cannot overwrite each other's settings.
 */
import {
  listConversationFontFamilies,
  listEditorFontFamilies,
} from "@/domain/preferences/font-choices";
import type { UserPreferences } from "@/domain/preferences/preferences";
import { useAppStore } from "@/ui/app-store";
import { useReadingTypography } from "@/ui/theme/use-reading-typography";
import { FontSettingCard } from "./font-setting-card";

interface AppearanceFontSettingsProps {
  readonly onSave: (patch: Partial<UserPreferences>) => void;
}

/**
 * Built once when the module loads, so each render passes the cards the same arrays.
 */
const CONVERSATION_FAMILIES = listConversationFontFamilies();
const EDITOR_FAMILIES = listEditorFontFamilies();

export function AppearanceFontSettings({ onSave }: AppearanceFontSettingsProps) {
  // Each field is selected by itself, so a change to some other preference leaves these four
  // values as they were.
  const conversationFontFamily = useAppStore((app) => app.preferences.conversationFontFamily);
  const conversationFontSize = useAppStore((app) => app.preferences.conversationFontSize);
  const editorFontFamily = useAppStore((app) => app.preferences.editorFontFamily);
  const editorFontSize = useAppStore((app) => app.preferences.editorFontSize);
  const { conversation, editor } = useReadingTypography();
  return (
    <>
      <FontSettingCard
        title="对话文字"
        description="用于对话消息与输入框"
        familyLabel="对话字体"
        familyOptions={CONVERSATION_FAMILIES}
        family={conversationFontFamily}
        onChangeFamily={(family) => onSave({ conversationFontFamily: family })}
        sizeLabel="对话字号"
        size={conversationFontSize}
        onChangeSize={(size) => onSave({ conversationFontSize: size })}
        preview={conversation}
      />
      <FontSettingCard
        title="正文文字"
        description="用于写作编辑与正文预览"
        familyLabel="正文字体"
        familyOptions={EDITOR_FAMILIES}
        family={editorFontFamily}
        onChangeFamily={(family) => onSave({ editorFontFamily: family })}
        sizeLabel="正文字号"
        size={editorFontSize}
        onChangeSize={(size) => onSave({ editorFontSize: size })}
        preview={editor}
      />
    </>
  );
}
