import { useEffect, useRef } from "react";
import type { AppError } from "@/domain/core/app-error";
import { useAppToast } from "./app-toast";

/** Shows each new error once. One that is there at the start belongs to an earlier visit. */
export function useErrorToast(error: AppError | null): void {
  const { showError } = useAppToast();
  const seen = useRef(error);
  useEffect(() => {
    if (error !== null && error !== seen.current) showError(error.message);
    seen.current = error;
  }, [error, showError]);
}
