import { useEffect, useState } from "react";
import { ScrollView, Text, View } from "react-native";
import {
  BOOK_WRITING_CONTEXT_MAX_CHARACTERS,
  bookWritingContextCharacterCount,
} from "@/domain/books/writing-contexts";
import { currentState, useAppStore } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/app-button";
import { useAppToast } from "@/ui/kit/app-toast";
import { FieldLabel } from "@/ui/kit/field-label";
import { FormTextInput } from "@/ui/kit/form-text-input";
import { StructureIntro } from "@/ui/structure/structure-intro";
import { StructureLoading } from "@/ui/structure/structure-loading";
import { useStructureStyles } from "@/ui/structure/structure-styles";
import type { BookTarget } from "./book-target";
import { useStoredStructure } from "./use-stored-structure";

export function writingContextLabel({ workspaceType }: Pick<BookTarget, "workspaceType">): string {
  return workspaceType === "script" ? "剧本上下文" : "短篇上下文";
}

interface WorkspaceWritingContextPanelProps {
  readonly target: BookTarget;
}

/** What the agents are told about a short work before every turn. */
export function WorkspaceWritingContextPanel({ target }: WorkspaceWritingContextPanelProps) {
  const { projectId, workspaceType } = target;
  const label = writingContextLabel(target);
  const { showWarning } = useAppToast();
  const { snapshot, pending, change } = useStoredStructure({
    read: () => currentState().loadWorkspaceWritingContext(projectId, workspaceType),
    unreadable: `无法读取${label}。`,
    refused: `${label}保存失败。`,
  });

  const isCut = snapshot?.truncated ?? false;
  useEffect(() => {
    if (!isCut) return;
    showWarning(`${label}过长，当前只显示前 ${BOOK_WRITING_CONTEXT_MAX_CHARACTERS} 个字符。`);
  }, [isCut, label, showWarning]);

  if (snapshot === null) return <StructureLoading text={`正在读取${label}…`} />;
  return (
    <WritingContextEditor
      label={label}
      stored={snapshot.content}
      saving={pending}
      onSave={(text) =>
        void change(
          () => currentState().saveWorkspaceWritingContext(projectId, workspaceType, text),
          `${label}已保存。`,
        )
      }
    />
  );
}

interface WritingContextEditorProps {
  readonly label: string;
  readonly stored: string;
  readonly saving: boolean;
  readonly onSave: (text: string) => void;
}

function WritingContextEditor({ label, stored, saving, onSave }: WritingContextEditorProps) {
  const styles = useStructureStyles();
  const busy = useAppStore((app) => app.isSwitchingWorkspace);
  const [draft, setDraft] = useState(stored);
  const count = bookWritingContextCharacterCount(draft);
  const isTooLong = count > BOOK_WRITING_CONTEXT_MAX_CHARACTERS;
  return (
    <ScrollView
      keyboardShouldPersistTaps="handled"
      style={styles.content}
      contentContainerStyle={styles.contentContainer}
    >
      <StructureIntro
        title={label}
        description="这里保存本作品长期有效的创作方法与约束。智能体每轮发送前都会读取本项目的 AGENTS.md。"
      />
      <View>
        <FieldLabel hint={`${count} / ${BOOK_WRITING_CONTEXT_MAX_CHARACTERS} 字符`}>
          作品上下文
        </FieldLabel>
        <FormTextInput
          multiline
          aria-label={`${label}内容`}
          placeholder={`介绍${label}长期有效的创作方法与约束…`}
          spellCheck={false}
          editable={!busy}
          value={draft}
          onChangeText={setDraft}
          style={styles.writingContextInput}
        />
        {isTooLong && (
          <Text role="alert" style={styles.tooLong}>
            已超过最大字符数，请精简后保存。
          </Text>
        )}
      </View>
      <AppButton
        label={`保存${label}`}
        disabled={busy || draft === stored || isTooLong}
        loading={saving}
        onPress={() => onSave(draft)}
      />
    </ScrollView>
  );
}
