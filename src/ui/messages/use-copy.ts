import { useRef, useState } from "react";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { useMounted } from "@/ui/kit/use-mounted";

/** One copy at a time. It reports a failure itself, and nothing once its component is gone. */
export function useCopy(onCopy: () => Promise<boolean>, onCopied: () => void) {
  const toast = useAppToast();
  const [isCopying, setIsCopying] = useState(false);
  const inFlight = useRef(false);
  const mounted = useMounted();
  const copy = async () => {
    if (inFlight.current) return;
    inFlight.current = true;
    setIsCopying(true);
    const isCopied = await onCopy().catch(() => false);
    inFlight.current = false;
    if (!mounted.current) return;
    setIsCopying(false);
    if (isCopied) onCopied();
    else toast.showError("复制失败，请稍后重试。");
  };
  return { copy, isCopying };
}
