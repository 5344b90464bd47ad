/*
 * Draws one image from its content type and base64 text as a data URI, so it needs no file; the
 * label is its accessible name.
 */
import { Image } from "react-native";
import type { FeedbackImage } from "@/domain/community/feedback";
import { useFeedbackStyles } from "./styles";

export function Screenshot({
  label,
  contentType,
  data,
}: FeedbackImage & { readonly label: string }) {
  const styles = useFeedbackStyles();
  return (
    <Image
      accessible
      role="img"
      aria-label={label}
      source={{ uri: `data:${contentType};base64,${data}` }}
      resizeMode="contain"
      style={styles.image}
    />
  );
}
