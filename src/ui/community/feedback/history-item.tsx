/*
 * Shows one feedback entry as a card: tag and status, time, text, the developer's reply if there
 * is one, and screenshots on demand. The screenshots are not read with the card: a press on the
 * button runs `loadImages` through the hook's `call`, and what it gives stays in the card's own
 * state until the card is folded or unmounted.
 */
import { useState } from "react";
import { Text, View } from "react-native";
import type { FeedbackActions, FeedbackResult } from "@/application/community/feedback-actions";
import type { FeedbackImage, FeedbackItem } from "@/domain/community/feedback";
import { useAppStore } from "@/ui/app-store";
import { dotted, localDateTime } from "@/ui/community/labels";
import { AppButton } from "@/ui/kit/controls/app-button";
import { feedbackStatusLabels, feedbackTagLabel } from "./labels";
import { Screenshot } from "./screenshot";
import { useFeedbackStyles } from "./styles";
import { useFeedbackCall } from "./use-call";

type LoadedImage = FeedbackImage & { readonly id: string };

export function FeedbackHistoryItem({ item }: { readonly item: FeedbackItem }) {
  const styles = useFeedbackStyles();
  const actions = useAppStore((app) => app.feedbackActions);
  const { busy, call } = useFeedbackCall();
  // Null while folded. A failed or refused `call` gives null too, so the button then still offers
  // to open the screenshots.
  const [shown, setShown] = useState<readonly LoadedImage[] | null>(null);
  // Folding drops the loaded data, so opening once more fetches the images again.
  const toggleImages = async () =>
    setShown(shown ? null : await call((signal) => loadImages(actions, item, signal)));

  return (
    <View style={styles.card}>
      <Text style={styles.title}>
        {dotted(feedbackTagLabel(item.tag), feedbackStatusLabels[item.status])}
      </Text>
      <Text style={styles.small}>{localDateTime(item.createdAt)}</Text>
      <Text selectable style={styles.text}>
        {item.content}
      </Text>
      {item.reply !== "" && (
        <View style={styles.divider}>
          <Text style={styles.title}>开发者回复</Text>
          <Text selectable style={styles.text}>
            {item.reply}
          </Text>
        </View>
      )}
      {item.images.length > 0 && (
        <AppButton
          label={shown ? "收起截图" : `查看截图（${item.images.length}）`}
          tone="secondary"
          loading={busy}
          onPress={() => void toggleImages()}
        />
      )}
      {shown?.map(({ id, ...image }, at) => (
        <Screenshot key={id} label={`反馈截图 ${at + 1}`} {...image} />
      ))}
    </View>
  );
}

/** One after the other; all of them or none. */
async function loadImages(
  actions: FeedbackActions,
  item: FeedbackItem,
  signal: AbortSignal,
): Promise<FeedbackResult<LoadedImage[]>> {
  const images: LoadedImage[] = [];
  // The await inside the loop keeps it to one request at a time, in the order of `item.images`,
  // which is also the order of the numbers in the labels.
  for (const { id } of item.images) {
    const result = await actions.image({ feedbackId: item.id, imageId: id }, signal);
    // Hands the null or the error on unchanged and drops the images read so far. `call` then shows
    // an error's message, but says nothing for null.
    if (result === null || "error" in result) return result;
    // The id is kept only as the React key; the card takes it out before the rest is spread into
    // `Screenshot`.
    images.push({ ...result.value, id });
  }
  return { value: images };
}
