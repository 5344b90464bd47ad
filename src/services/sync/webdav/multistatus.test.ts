/*
 * Feeds hand-written PROPFIND replies to `parseDavNames` and checks the names or the exact
 * refusal. The small builders make well-formed entries, so that each case differs in one detail
 * only.
 */
import { expect, test } from "vitest";
import { parseDavNames } from "./multistatus";

const PAGE = new URL("https://dav.example/dav/%E4%B9%A6/");
/**
 * The same folder as in `PAGE`, but with lower-case escapes: a comparison of undecoded paths would
 * fail.
 */
const FOLDER = "/dav/%e4%b9%a6/";

const wrapped = (inner: string) => `<D:multistatus xmlns:D="DAV:">${inner}</D:multistatus>`;
const response = (href: string, status = "200 OK") =>
  `<D:response><D:href>${href}</D:href><D:status>HTTP/1.1 ${status}</D:status></D:response>`;

test("reads the names, however a server writes them", () => {
  // The empty name yields the folder's own entry, which must be missing from the expected names.
  const hrefs = ["", "a&amp;b", "&amp;lt;", "x&y", "&#20070;&#x4e66;", "c%20d/"];
  const text = wrapped(
    [
      ...hrefs.map((href) => response(FOLDER + href)),
      `<RESPONSE xmlns="DAV:">\n<href> ${PAGE.href}whole </href></RESPONSE>`,
      response("relative"),
    ].join(""),
  );
  const names = ["a&b", "&lt;", "x&y", "书书", "c d", "whole", "relative"];
  expect(parseDavNames(text, PAGE)).toEqual(names);
});

test.each([
  ["<html>Log in</html>", "服务器未返回有效的 WebDAV 目录。"],
  [`<!doctype x>${wrapped("")}`, "服务器未返回有效的 WebDAV 目录。"],
  [`<D:multistatus>${response("a")}`, "网盘目录不完整。"],
  [wrapped("<D:response><D:href>a</D:href>"), "网盘目录不完整。"],
  [wrapped(response("a", "403 Forbidden")), "网盘目录部分读取失败。"],
  [wrapped(response(" ")), "网盘目录缺少文件路径。"],
  ...["/dav/", "../a", "%2e%2e/a", `//other.example${FOLDER}a`, "a?b", "/dav/书本"].map((href) => [
    wrapped(response(href)),
    "网盘返回了目录以外的路径。",
  ]),
  ...["a/b", "..%2Fa", "a%5Cb", "__proto__", "a%00"].map((href) => [
    wrapped(response(href)),
    "网盘目录路径无效。",
  ]),
  ...["a&AMP;b", "&#X41;", "&#1114112;"].map((href) => [
    wrapped(response(href)),
    "网盘目录编码无效。",
  ]),
])("refuses %s", (text, message) => {
  expect(() => parseDavNames(text, PAGE)).toThrow(message);
});

// A pattern that backtracks over 300,000 repeats would take quadratic time and run into the test's
// timeout. None of the pieces forms a complete href, hence the one message for all.
test.each(["<response ", "<status ", "<href>", "<aaaaaaaaaaaaaaaa", "</response "])(
  "gets through megabytes of %s",
  (piece) => {
    const text = wrapped(`<response>${piece.repeat(300_000)}</response>`);
    expect(() => parseDavNames(text, PAGE)).toThrow("网盘目录缺少文件路径。");
  },
);
