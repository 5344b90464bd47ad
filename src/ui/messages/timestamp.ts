import type { ConversationSyncRemote } from "@/domain/conversation/sync-remote";

/** The local time of day, as in "09:05", and the device when the message came from another one. */
export function messageTimestamp(createdAt: string, remote?: ConversationSyncRemote): string {
  const date = new Date(createdAt);
  const time = Number.isNaN(date.getTime())
    ? ""
    : [date.getHours(), date.getMinutes()].map((part) => String(part).padStart(2, "0")).join(":");
  return [time, remote && `来自${remote.device}`].filter(Boolean).join(" · ");
}
