import type { StoreAccess } from "@/application/state";
import type {
  AttachmentPickKind,
  ImageAttachment,
  PromptAttachment,
} from "@/domain/conversation/attachments/attachments";
import type { PlatformPromptAttachments } from "@/services/import/prompt-attachments";

/** What picks or reads a file throws its failure, which the composer shows. */
export interface AttachmentActions {
  /** Empty when the author cancels the picker. */
  pickPromptAttachments(kind: AttachmentPickKind): Promise<readonly PromptAttachment[]>;
  /** Keeps the files of an unsent prompt, by its key. */
  setUnsentAttachments(key: string, attachments: readonly PromptAttachment[]): void;
  promptImageUri(image: ImageAttachment): Promise<string>;
}

export function createAttachmentActions(
  { get, set }: StoreAccess,
  attachments: Pick<PlatformPromptAttachments, "pick" | "imageUri">,
): AttachmentActions {
  return {
    pickPromptAttachments: (kind) => attachments.pick(kind),
    setUnsentAttachments(key, items) {
      const changed = new Map(get().unsentAttachments);
      if (items.length === 0) changed.delete(key);
      else changed.set(key, items);
      set({ unsentAttachments: changed });
    },
    promptImageUri: attachments.imageUri,
  };
}
