import type {
  AttachmentPickKind,
  ImageAttachment,
  PromptAttachment,
} from "@/domain/conversation/attachments/attachments";
import type { PlatformPromptAttachments } from "@/services/import/prompt-attachments";

/** Neither changes the state. Both throw their failure, which the composer shows. */
export interface AttachmentActions {
  /** Empty when the author cancels the picker. */
  pickPromptAttachments(kind: AttachmentPickKind): Promise<readonly PromptAttachment[]>;
  promptImageUri(image: ImageAttachment): Promise<string>;
}

export function createAttachmentActions(
  attachments: Pick<PlatformPromptAttachments, "pick" | "imageUri">,
): AttachmentActions {
  return {
    pickPromptAttachments: (kind) => attachments.pick(kind),
    promptImageUri: attachments.imageUri,
  };
}
