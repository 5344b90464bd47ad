import { Text, View } from "react-native";
import {
  FEEDBACK_CONTENT_MAX_LENGTH,
  FEEDBACK_MAX_IMAGES,
  type FeedbackSubmitInput,
} from "@/domain/community/feedback";
import { useAppStore } from "@/ui/app-store";
import { TextField } from "@/ui/community/field";
import { useKeptState } from "@/ui/community/kept-state";
import { AppButton } from "@/ui/kit/controls/app-button";
import { SegmentedControl } from "@/ui/kit/controls/segmented-control";
import { FieldLabel } from "@/ui/kit/forms/field-label";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { feedbackTagLabel } from "./labels";
import { Screenshot } from "./screenshot";
import { useFeedbackStyles } from "./styles";
import { useFeedbackCall } from "./use-call";

const TAGS = (["bug", "feature", undefined] as const).map((value) => ({
  value,
  label: feedbackTagLabel(value),
}));

export function FeedbackComposer({ onSubmitted }: { readonly onSubmitted: () => void }) {
  const styles = useFeedbackStyles();
  const { showSuccess } = useAppToast();
  const actions = useAppStore((app) => app.feedbackActions);
  const { busy, call } = useFeedbackCall();
  const [draft, setDraft] = useKeptState<FeedbackSubmitInput>("feedback", () => ({
    tag: "bug",
    content: "",
    images: [],
  }));
  const { content, images } = draft;

  const pick = async () => {
    const image = await call(actions.pick);
    if (image) setDraft((held) => ({ ...held, images: [...held.images, image] }));
  };
  const submit = async () => {
    if (!(await call((signal) => actions.submit(draft, signal)))) return;
    setDraft({ ...draft, content: "", images: [] });
    showSuccess("反馈已提交，感谢！");
    onSubmitted();
  };

  return (
    <View style={styles.column}>
      <FieldLabel>类型</FieldLabel>
      <SegmentedControl
        role="group"
        options={TAGS}
        value={draft.tag}
        disabled={busy}
        onChange={(tag) => setDraft({ ...draft, tag })}
      />
      <TextField
        label="反馈内容"
        hint={`${content.length}/${FEEDBACK_CONTENT_MAX_LENGTH}`}
        placeholder="遇到了什么问题，或者希望增加什么功能？"
        multiline
        maxLength={FEEDBACK_CONTENT_MAX_LENGTH}
        editable={!busy}
        style={styles.bodyInput}
        value={content}
        onChangeText={(content) => setDraft({ ...draft, content })}
      />
      <FieldLabel>截图（可选，最多 3 张）</FieldLabel>
      <Text style={styles.muted}>截图可能包含你的正文内容，提交前请确认。</Text>
      {images.map((data, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a screenshot has only its number
        <View key={at} style={styles.preview}>
          <Screenshot label={`截图 ${at + 1}`} contentType="image/jpeg" data={data} />
          <AppButton
            label={`移除截图 ${at + 1}`}
            tone="ghost"
            disabled={busy}
            onPress={() => setDraft({ ...draft, images: images.toSpliced(at, 1) })}
          />
        </View>
      ))}
      <AppButton
        label="选择图片"
        tone="secondary"
        disabled={busy || images.length >= FEEDBACK_MAX_IMAGES}
        onPress={() => void pick()}
      />
      <AppButton
        label="提交反馈"
        loading={busy}
        disabled={content.trim() === ""}
        onPress={() => void submit()}
      />
    </View>
  );
}
