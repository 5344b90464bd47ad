// What the model is told of a failed call. Each text says how to go on.
import {
  type WebSearchFailureKind,
  WebSearchLimitError,
  webSearchFailureKind,
} from "@/domain/web-search/failures";

type FailureTexts = Partial<Record<WebSearchFailureKind, string>>;

const GENERAL_TEXT = "联网搜索服务暂时不可用，本次没有获得结果。";

const SEARCH_TEXTS: FailureTexts = {
  auth: "联网搜索密钥无效或已失效，本次没有获得结果。请提示用户到“设置 → 个人 → 联网搜索”检查密钥。",
  balance: "联网搜索服务余额不足，本次没有获得结果。请提示用户充值后重试。",
  rate_limit: "联网搜索请求过于频繁，已重试仍失败。请减少搜索或稍后再试。",
  bad_request: "搜索请求被服务拒绝，请调整查询词。",
};

const FETCH_TEXTS: FailureTexts = {
  ...SEARCH_TEXTS,
  rate_limit:
    "网页读取请求过于频繁（账户或目标站点限流），已重试仍失败。请稍后再试，或换一个页面。",
  bad_request: "网页地址被服务拒绝，请检查地址是否完整有效。",
  blocked: "该网页被服务的安全策略拒绝读取，请换一个来源。",
  no_content: "没有取得该网页的可用正文（页面打不开、被站点拦截或不是文本页面），请换一个来源。",
};

export function webSearchFailureMessage(failure: unknown): string {
  return failureText(failure, SEARCH_TEXTS);
}

export function webFetchFailureMessage(failure: unknown): string {
  return failureText(failure, FETCH_TEXTS);
}

function failureText(failure: unknown, texts: FailureTexts): string {
  if (failure instanceof WebSearchLimitError) {
    return `本轮联网搜索已达上限（${failure.callLimit} 次），请基于已有结果继续。`;
  }
  return texts[webSearchFailureKind(failure) ?? "unavailable"] ?? GENERAL_TEXT;
}
