export type ToastTone = "success" | "error" | "warning" | "info";

export interface AppToast {
  /** Increases with every toast, so that a repeated text counts as a new toast. */
  readonly id: number;
  readonly text: string;
  readonly tone: ToastTone;
}

export interface ToastOperations {
  readonly showToast: (text: string, tone: ToastTone) => void;
  readonly showError: (text: string) => void;
  readonly showWarning: (text: string) => void;
  readonly showInfo: (text: string) => void;
  readonly showSuccess: (text: string) => void;
}

type ToastTimer = ReturnType<typeof setTimeout> | null;

const APP_TOAST_DURATION_MS = 2000;
/** A text that takes longer to read stays longer. */
const READING_MS_PER_CHARACTER = 120;

/** Shows one toast at a time: a new one replaces the last and has its full time. */
export function createToasts(setToast: (toast: AppToast | null) => void) {
  let lastId = 0;
  let timer: ToastTimer = null;

  const showToast = (text: string, tone: ToastTone) => {
    const words = text.trim();
    if (words === "") return;
    lastId += 1;
    setToast({ id: lastId, text: words, tone });
    const dismiss = () => {
      timer = null;
      setToast(null);
    };
    timer = restartAppToastTimer(timer, dismiss, words.length * READING_MS_PER_CHARACTER);
  };

  const operations: ToastOperations = {
    showToast,
    showError: (text) => showToast(text, "error"),
    showWarning: (text) => showToast(text, "warning"),
    showInfo: (text) => showToast(text, "info"),
    showSuccess: (text) => showToast(text, "success"),
  };
  return { operations, cancel: () => cancelAppToastTimer(timer) };
}

function restartAppToastTimer(
  timer: ToastTimer,
  dismiss: () => void,
  readingTime: number,
): ToastTimer {
  cancelAppToastTimer(timer);
  return setTimeout(dismiss, Math.max(APP_TOAST_DURATION_MS, readingTime));
}

function cancelAppToastTimer(timer: ToastTimer): void {
  if (timer !== null) clearTimeout(timer);
}
