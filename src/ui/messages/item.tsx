import { ConversationDisclosureScope } from "@/ui/kit/disclosure";
import { AssistantMessage, type AssistantMessageProps } from "./assistant-message";
import { UserMessage, type UserMessageProps } from "./user-message";

export type ConversationMessageItemProps = UserMessageProps & AssistantMessageProps;

/** One row of a conversation. It owns no data: every decision goes back through a callback. */
export function ConversationMessageItem(props: ConversationMessageItemProps) {
  const { id, role } = props.message;
  return (
    <ConversationDisclosureScope id={id}>
      {role === "user" ? <UserMessage {...props} /> : <AssistantMessage {...props} />}
    </ConversationDisclosureScope>
  );
}
