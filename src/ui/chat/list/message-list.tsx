import { FlashList } from "@shopify/flash-list";
import { type ReactElement, type ReactNode, useState } from "react";
import { StyleSheet, View } from "react-native";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { ConversationDisclosureProvider } from "@/ui/kit/disclosure";
import { spacing } from "@/ui/theme/design-tokens";
import { readingOrder } from "./reading-order";
import { useConversationScroll } from "./use-conversation-scroll";

interface ConversationMessageListProps {
  /** The oldest first. */
  readonly messages: readonly ChatMessage[];
  readonly renderMessage: (message: ChatMessage) => ReactNode;
  readonly emptyContent: ReactElement;
  /** Each change sends the list to its end. */
  readonly followRequest: number;
  readonly isRunning: boolean;
  /** Counts the proposals that rows show. They load later than the messages, which moves the end. */
  readonly loadedDetails?: number;
  /** A message is being edited in place. */
  readonly isEditing?: boolean;
}

/** The last item. A list opens at the top of an item, and the last message may be very tall. */
const END = { kind: "end" } as const;
type ListItem = ChatMessage | typeof END;

const rowId = ({ id }: ChatMessage) => `message:${id}`;
const messageKey = (item: ListItem) => ("kind" in item ? "end" : rowId(item));
const messageType = (item: ListItem) => ("kind" in item ? "end" : item.role);

/** The messages of one conversation. It opens at its end; give it a new key for another one. */
export function ConversationMessageList({
  messages,
  renderMessage,
  emptyContent,
  followRequest,
  isRunning,
  loadedDetails = 0,
  isEditing = false,
}: ConversationMessageListProps) {
  const { listRef, scrollProps } = useConversationScroll<ListItem>({
    followRequest,
    isRunning,
    loadedDetails,
  });
  const [initialIndex] = useState(messages.length || null);
  const isEmpty = messages.length === 0;

  const renderItem = ({ item }: { readonly item: ListItem }) =>
    "kind" in item ? (
      <View style={styles.end} />
    ) : (
      // The key keeps a recycled view from carrying one message's state over to another.
      <View key={item.id} id={rowId(item)} style={styles.row}>
        {renderMessage(item)}
      </View>
    );

  return (
    <ConversationDisclosureProvider>
      <View {...readingOrder(messages.map(rowId))} style={styles.list}>
        <FlashList
          {...scrollProps}
          ref={listRef}
          testID="conversation-messages"
          data={isEmpty ? [] : [...messages, END]}
          renderItem={renderItem}
          keyExtractor={messageKey}
          getItemType={messageType}
          initialScrollIndex={initialIndex}
          ListEmptyComponent={emptyContent}
          drawDistance={300}
          maxItemsInRecyclePool={12}
          keyboardDismissMode="interactive"
          keyboardShouldPersistTaps="handled"
          removeClippedSubviews={false}
          scrollsChildToFocus={isEditing}
          contentContainerStyle={isEmpty ? styles.empty : styles.content}
        />
      </View>
    </ConversationDisclosureProvider>
  );
}

const styles = StyleSheet.create({
  list: { flex: 1 },
  content: { paddingTop: spacing.lg },
  empty: { flexGrow: 1, justifyContent: "center", paddingHorizontal: spacing.xl },
  row: { paddingHorizontal: spacing.lg, paddingBottom: spacing.xl },
  end: { height: 1 },
});
