/*
 * Holds the result of an asynchronous URI lookup and lets the caller overrule it through
 * markUnreadable.
 */
import { useEffect, useState } from "react";
import type { PromptAttachment } from "@/domain/conversation/attachments/attachments";
import { useAppStore } from "@/ui/app-store";

interface StoredImage {
  readonly uri: string | null;
  readonly unreadable: boolean;
}

/**
 * The URI is null here and after a failure, so the flag alone tells waiting from failing.
 */
const NOT_FOUND_YET: StoredImage = { uri: null, unreadable: false };
const UNREADABLE: StoredImage = { uri: null, unreadable: true };

/** Looks up the file of an image attachment. A text attachment never gets a URI. */
export function useStoredImage(item: PromptAttachment) {
  const promptImageUri = useAppStore((app) => app.promptImageUri);
  const [image, setImage] = useState(NOT_FOUND_YET);

  useEffect(() => {
    if (item.kind !== "image") return;
    // A lookup that settles after the item has changed must not overwrite the newer one's result.
    let isCurrent = true;
    promptImageUri(item).then(
      (uri) => isCurrent && setImage({ uri, unreadable: false }),
      () => isCurrent && setImage(UNREADABLE),
    );
    return () => {
      isCurrent = false;
    };
  }, [item, promptImageUri]);

  return { ...image, markUnreadable: () => setImage(UNREADABLE) };
}
