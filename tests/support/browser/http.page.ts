import { relayedFetch } from "@/platform/browser/relayed-fetch";
import type { HttpRequest } from "@/platform/platform";

/** Runs one HTTP request at a time in the page, driven step by step from a test. */
class PageHttp {
  private aborting = new AbortController();
  private body: ReadableStreamDefaultReader<Uint8Array> | undefined;

  async send(url: string, request: HttpRequest) {
    this.aborting = new AbortController();
    const answer = await relayedFetch(url, { ...request, signal: this.aborting.signal });
    this.body = answer.body?.getReader();
    const { status, statusText, headers } = answer;
    return { status, statusText, headers: Object.fromEntries(headers) };
  }

  /** The next chunk of the body, or null at its end. */
  async read(): Promise<string | null> {
    const piece = await this.body?.read();
    return piece?.value === undefined ? null : new TextDecoder().decode(piece.value);
  }

  async abort(): Promise<void> {
    this.aborting.abort();
  }
}

export const http = new PageHttp();
export type { PageHttp };
