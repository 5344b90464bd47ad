import { fetch } from "expo/fetch";
import type { HttpFetch } from "@/platform/platform";

/** The one client here that streams bodies and leaves redirects alone. */
export const phoneFetch: HttpFetch = async (url, request = {}) => {
  const { signal, redirect = "error", ...rest } = request;
  try {
    return await fetch(url, { ...rest, redirect, credentials: "omit", signal: signal ?? null });
  } catch (error) {
    if (!signal?.aborted) throw error;
    // It reports an abort as any other failure.
    throw Object.assign(new Error("The request was aborted."), { name: "AbortError" });
  }
};
