import { fetch } from "expo/fetch";
import type { HttpFetch } from "@/platform/platform";
import { bodyReadAtOnce } from "./body-read-at-once";

/** `modules/send-once` takes it off again. */
const SEND_ONCE_HEADER = { "X-Quillmere-Send-Once": "1" };

const FIXED_HEADERS = {
  "Cache-Control": "no-store", // its HTTP cache could return a stale copy of a remote file
  // It would also offer Brotli, whose decoder waits for 4 KiB: a reply would arrive in few lumps.
  "Accept-Encoding": "gzip",
};

/** Uses `expo/fetch`, since the built-in one neither streams nor honours `redirect`. */
export const phoneFetch: HttpFetch = async (url, request = {}) => {
  const { method = "GET", headers, body, signal, redirect = "error", sendOnce } = request;
  const answer = await fetch(url, {
    method,
    headers: { ...FIXED_HEADERS, ...(sendOnce && SEND_ONCE_HEADER), ...headers },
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
