import { useRef } from "react";
import type { ViewportProgress } from "./progress";

/** Where the open document is being read. The edit view and the preview both tell and ask it. */
export interface ReadingPosition {
  snapshotProgress(): ViewportProgress;
  noteProgress(progress: ViewportProgress): void;
}

/** Remembers each document's place as long as the page lives, so that a chapter opens where it was left. */
export function useDocumentViewportSync(documentKey: string): ReadingPosition {
  const places = useRef(new Map<string, ViewportProgress>());
  return {
    snapshotProgress: () => places.current.get(documentKey) ?? 0,
    noteProgress: (progress) => places.current.set(documentKey, progress),
  };
}
