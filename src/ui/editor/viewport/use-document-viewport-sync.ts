import { useRef } from "react";
import type { ViewportProgress } from "./progress";

/** The reading position of the open document, shared by the edit view and the preview. */
export interface ReadingPosition {
  snapshotProgress(): ViewportProgress;
  noteProgress(progress: ViewportProgress): void;
}

/** Keeps each document's reading position while the page is mounted. */
export function useDocumentViewportSync(documentKey: string): ReadingPosition {
  const positions = useRef(new Map<string, ViewportProgress>());
  return {
    snapshotProgress: () => positions.current.get(documentKey) ?? 0,
    noteProgress: (progress) => positions.current.set(documentKey, progress),
  };
}
