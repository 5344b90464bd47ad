import { isRecord } from "@/domain/core/is-record";
import { codePointCount } from "@/domain/core/text/code-points";
import { textStart } from "@/domain/core/text/cut-text";
import { WebSearchProviderError } from "@/domain/web-search/failures";
import { webSearchProvider } from "@/domain/web-search/providers";
import type { WebSearchHit } from "@/domain/web-search/results";
import { httpUrl } from "@/domain/web-search/urls";
import type { WebPageFetcher, WebSearchClient } from "./client";
import { postJson } from "./post-json";

const { queryMaxChars, fetchUrlMaxChars } = webSearchProvider("deepseek");
const MIB = 1024 * 1024;
const MAX_COUNT = 50;
const LONE_SURROGATE = /[\ud800-\udfff]/gu;

const deepSeekWebFetch: WebPageFetcher = {
  maxQps: 5,
  async page({ url }, context) {
    if (url.length > fetchUrlMaxChars) throw new WebSearchProviderError("bad_request");
    const options = { limitBytes: 8 * MIB, statusFailure: pageFailure };
    const reply = await postJson("/v1/tools/fetch", { url }, context, options);
    if (!isRecord(reply) || typeof reply.content !== "string") {
      throw new WebSearchProviderError("invalid_response");
    }
    const content = trimmedText(reply.content);
    if (content === "") throw new WebSearchProviderError("no_content");
    return { title: trimmedText(reply.title), url, content };
  },
};

export const deepSeekWebSearchClient: WebSearchClient = {
  id: "deepseek",
  maxQps: 5,
  queryHint:
    '支持 site:域名、-site:域名、"精确短语"、-排除词、lang:zh、after:2025、before:2026-01-01，可组合使用。',
  fetch: deepSeekWebFetch,
  async search({ query, count, question = "" }, context) {
    if (query.trim() === "" || codePointCount(query) > queryMaxChars) {
      throw new WebSearchProviderError("bad_request");
    }
    const shortQuestion = textStart(question.trim(), queryMaxChars);
    const body = {
      query,
      count: Math.min(MAX_COUNT, Math.max(1, Math.trunc(count))),
      ...(shortQuestion && { ori_question: shortQuestion }),
      need_content: false,
    };
    const reply = await postJson("/v1/tools/search", body, context, { limitBytes: 2 * MIB });
    if (!isRecord(reply) || !Array.isArray(reply.results)) {
      throw new WebSearchProviderError("invalid_response");
    }
    return reply.results.flatMap((result) => readHit(result) ?? []);
  },
};

function pageFailure(status: number): WebSearchProviderError | undefined {
  if (status === 403) return new WebSearchProviderError("blocked");
  return status === 404 ? new WebSearchProviderError("no_content") : undefined;
}

function readHit(result: unknown): WebSearchHit | undefined {
  if (!isRecord(result) || typeof result.title !== "string") return undefined;
  const url = readUrl(trimmedText(result.url));
  if (!url) return undefined;
  const { rerank_score: score, authority } = result;
  const snippet = trimmedText(result.snippet);
  const siteName = trimmedText(result.site_name);
  const publishedAt = trimmedText(result.date);
  return {
    title: trimmedText(result.title),
    url,
    snippet,
    summary: trimmedText(result.summary) || snippet,
    ...(siteName && { siteName }),
    ...(!Number.isNaN(Date.parse(publishedAt)) && { publishedAt }),
    ...(isFiniteNumber(score) && { score }),
    ...(isFiniteNumber(authority) && { authority }),
  };
}

/** A URL reaches the model uncut, so one that is too long to be read is dropped. */
function readUrl(text: string): string | undefined {
  const url = text.length <= fetchUrlMaxChars ? httpUrl(text) : undefined;
  return url && url.length <= fetchUrlMaxChars ? url : undefined; // encoding makes it longer
}

/** A snippet may be cut inside a character, and half of one makes models refuse every later turn. */
function trimmedText(value: unknown): string {
  return typeof value === "string" ? value.replace(LONE_SURROGATE, "").trim() : "";
}

function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value);
}
