/*
 * Shows the form for a chapter's title and main plot point. It keeps no values of its own: each
 * change goes out as a patch through onEdit and comes back in a new draft. The save button is
 * enabled by chapterUpdate, the same function that builds the mutation, so both agree on what is a
 * valid change.
 */
import { Text, View } from "react-native";
import { FieldLabel } from "@/ui/kit/forms/field-label";
import { FormSelect } from "@/ui/kit/forms/select";
import { FormTextInput } from "@/ui/kit/forms/text-input";
import { useDialogStyles } from "@/ui/kit/modals/dialog-card";
import { WorkspaceDialog } from "@/ui/workspace/projects/dialog";
import {
  type ChapterDraft,
  type ChapterDraftPatch,
  chapterUpdate,
  MAX_CHAPTER_TITLE_LENGTH,
  NO_PLOT_POINT,
  plotPointOptions,
} from "./draft";

interface ChapterEditDialogProps {
  /**
   * Holds the edited values beside the card as it was loaded, from which the line with the old and
   * new plot point is made.
   */
  readonly draft: ChapterDraft;
  /** True while another workspace activity blocks changes. */
  readonly locked: boolean;
  /**
   * True while a save runs; the title can't be edited then.
   */
  readonly pending: boolean;
  /**
   * Gets only the changed field, to be merged into the latest draft.
   */
  readonly onEdit: (patch: ChapterDraftPatch) => void;
  readonly onSave: () => void;
  readonly onClose: () => void;
}

export function ChapterEditDialog({
  draft,
  locked,
  pending,
  onEdit,
  onSave,
  onClose,
}: ChapterEditDialogProps) {
  const styles = useDialogStyles();
  // The select works with strings, so null goes in as "", the value of the first option, and ""
  // comes back out as null.
  const plotPoints = plotPointOptions(draft);
  // A null id equals no option's value, not even "", and so gets its label from the fallback, as
  // does a plot point outside the chapter's volume.
  const plotPoint = (id: string | null) =>
    plotPoints.find(({ value }) => value === id)?.label ?? NO_PLOT_POINT;
  return (
    <WorkspaceDialog
      title="修改章节"
      closeLabel="关闭章节修改"
      maxWidth={500}
      onClose={onClose}
      confirmLabel="保存"
      pendingLabel="保存中…"
      disabled={locked || chapterUpdate(draft) === null}
      pending={pending}
      onConfirm={onSave}
    >
      <View>
        <FieldLabel>标题</FieldLabel>
        <FormTextInput
          aria-label="章节标题"
          value={draft.title}
          maxLength={MAX_CHAPTER_TITLE_LENGTH}
          returnKeyType="done"
          editable={!locked && !pending}
          onChangeText={(title) => onEdit({ title })}
        />
      </View>
      <View>
        <FieldLabel>剧情点绑定</FieldLabel>
        <FormSelect
          accessibilityLabel="选择章卡的主剧情点"
          title="选择主剧情点"
          value={draft.primaryArcId ?? ""}
          options={plotPoints}
          disabled={locked}
          busy={pending}
          onChange={(id) => onEdit({ primaryArcId: id || null })}
        />
      </View>
      <Text style={styles.help}>选择本卷的主剧情点，或选择“未关联剧情点”解除关联。</Text>
      <Text style={styles.help}>关联到本章的伏笔触点会同步校正剧情锚点。</Text>
      {draft.primaryArcId !== draft.card.primaryArcId && (
        <Text style={styles.description}>
          {`主剧情点：${plotPoint(draft.card.primaryArcId)} → ${plotPoint(draft.primaryArcId)}`}
        </Text>
      )}
    </WorkspaceDialog>
  );
}
