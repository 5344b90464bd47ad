/*
 * Takes a chapter through loading, drafting and changing. Opening loads the novel's structure and
 * puts a draft of the chapter into the dialog state, edits patch that draft, and saving or
 * removing turns it into a mutation. Loads and mutations share one guard, so that only one request
 * of this hook runs at a time.
 */
import { useRef, useState } from "react";
import { failureMessage } from "@/application/outcome";
import type { LongChapterMutation } from "@/domain/novels/changes/chapter-mutations";
import { useAppStore } from "@/ui/app-store";
import { useContextSwitchBlocked } from "@/ui/editor/use-context-switch-blocked";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { useMounted } from "@/ui/kit/use-mounted";
import {
  type ChapterDraft,
  type ChapterDraftPatch,
  chapterDeletion,
  chapterUpdate,
  openChapterDraft,
} from "./draft";

interface ChapterDialog {
  readonly kind: "edit" | "delete";
  readonly draft: ChapterDraft;
}

/** The state and actions of a chapter's edit and delete dialogs. */
export function useChapterActions(projectId: string, chapterId: string) {
  const loadWorkspaceLongStructure = useAppStore((app) => app.loadWorkspaceLongStructure);
  const mutateWorkspaceLongStructure = useAppStore((app) => app.mutateWorkspaceLongStructure);
  const locked = useContextSwitchBlocked();
  const { showError, showSuccess } = useAppToast();
  const [dialog, setDialog] = useState<ChapterDialog | null>(null);
  // For rendering only; the guard is the ref below.
  const [work, setWork] = useState<"loading" | "pending" | null>(null);
  const isWorking = useRef(false); // a ref, as a second press may come before the re-render
  const mounted = useMounted();

  // Callers must check `isWorking` first. The ref is set before anything is awaited, which leaves
  // no gap for a second press.
  const during = async <T>(what: "loading" | "pending", steps: () => Promise<T>) => {
    isWorking.current = true;
    setWork(what);
    const result = await steps();
    isWorking.current = false;
    setWork(null);
    return result;
  };

  const change = async (mutation: LongChapterMutation, success: string) => {
    if (!dialog || locked || isWorking.current) return;
    // The revision that the draft was made from, matching the expected title and plot point that
    // the mutation takes from the same snapshot.
    const { revision } = dialog.draft.snapshot;
    const outcome = await during("pending", () =>
      mutateWorkspaceLongStructure(projectId, revision, mutation),
    );
    if (outcome.status === "done") showSuccess(success); // even if deleting the chapter unmounted this
    // Once unmounted, a failure is not reported either.
    if (!mounted.current) return;
    // Closes on failure too, so that another try starts from a newly loaded structure.
    setDialog(null);
    if (outcome.status !== "done") {
      showError(failureMessage(outcome, "章节操作失败，请重新打开弹窗重试。"));
    }
  };

  return {
    dialog,
    locked,
    loading: work === "loading",
    pending: work === "pending",

    async open(kind: ChapterDialog["kind"]) {
      if (locked || isWorking.current) return;
      const loaded = await during("loading", () => loadWorkspaceLongStructure(projectId));
      if (!mounted.current) return;
      // False if loading failed and null if the chapter is gone; no dialog opens in either case.
      const draft = loaded.status === "done" && openChapterDraft(loaded.value, chapterId);
      if (draft) setDialog({ kind, draft });
      else showError(failureMessage(loaded, "无法读取章节，请重试。"));
    },
    close() {
      // Ignored during a request, so the dialog stays until the outcome is known.
      if (!isWorking.current) setDialog(null);
    },
    edit(patch: ChapterDraftPatch) {
      // Builds on the latest state, so patches in quick succession add up.
      setDialog((last) => last && { ...last, draft: { ...last.draft, ...patch } });
    },
    async save() {
      const update = dialog && chapterUpdate(dialog.draft);
      if (update) await change(update, "章节修改已保存。");
    },
    async remove() {
      if (dialog) await change(chapterDeletion(dialog.draft), "章节已删除。");
    },
  };
}
