import { fetch } from "expo/fetch";
import type { HttpFetch } from "@/platform/platform";
import { bodyReadAtOnce } from "./body-read-at-once";

/** The one client here that streams bodies and leaves redirects alone. */
export const phoneFetch: HttpFetch = async (url, request = {}) => {
  const { method = "GET", headers, body, signal, redirect = "error" } = request;
  const answer = await fetch(url, {
    method,
    // It keeps answers on disk, and would read a file from there that has changed since.
    headers: { "Cache-Control": "no-store", ...headers },
    body: body ?? null,
    credentials: "omit",
    redirect,
    signal: signal ?? null,
  });
  return {
    status: answer.status,
    statusText: answer.statusText,
    headers: answer.headers,
    body: answer.body && bodyReadAtOnce(answer.body, signal),
  };
};
