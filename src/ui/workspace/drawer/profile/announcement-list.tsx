/*
 * Splits the messages into a highlighted card and plain rows, keeping the order given.
 */
import { Text, View } from "react-native";
import { useProfileStyles } from "./styles";

/** The first announcement stands out; the others are numbered from "02". */
export function ProfileAnnouncementList({ messages }: { readonly messages: readonly string[] }) {
  const styles = useProfileStyles();
  // For an empty list `lead` is undefined, and the card is drawn with its heading alone.
  const [lead, ...others] = messages;
  // `at` counts from 0 after the lead, hence the 2: the second message has 0 and gets "02", the
  // tenth has 8 and gets "10". The numbers are unique, so they also serve as keys.
  const rows = others.map((text, at) => ({ text, number: String(at + 2).padStart(2, "0") }));
  return (
    <View role="group" aria-label="公告列表">
      <View style={[styles.card, styles.lead]}>
        <Text role="heading" aria-level={2} style={styles.leadHeading}>
          重点公告
        </Text>
        <Text selectable style={styles.value}>
          {lead}
        </Text>
      </View>
      {rows.map(({ text, number }, at) => (
        <View key={number} style={[styles.announcement, at > 0 && styles.divided]}>
          <Text aria-hidden style={styles.number}>
            {number}
          </Text>
          <Text selectable style={styles.message}>
            {text}
          </Text>
        </View>
      ))}
    </View>
  );
}
