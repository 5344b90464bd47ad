import { expect, test } from "vitest";
import { NON_PUBLIC_URLS, PUBLIC_URLS } from "../../../tests/support/servers/web-hosts";
import { checkWebFetchUrl, isNonPublicHost } from "./public-host";

const check = (url: string) => checkWebFetchUrl(url, 8192);

test("refuses every spelling of a non-public address, and no public one", () => {
  expect(NON_PUBLIC_URLS.filter((url) => check(url).ok)).toEqual([]);
  expect(PUBLIC_URLS.filter((url) => !check(url).ok)).toEqual([]);
});

test("judges hosts that no URL parser has normalised", () => {
  const nonPublic = ["127.1", "0x7f.0.0.1", "0177.0.0.1", "2130706433", "8.8.8.256", "8..8", ""];
  const ipv6 = ["::ffff:192.168.1.1", "1:2:3:4:5:6:7:8:9", "1::2::3", "::ffff:8.8.8.256", "1:2"];
  expect([...nonPublic, ...ipv6].filter((host) => !isNonPublicHost(host))).toEqual([]);
  expect(["0x8.010.2056", "::ffff:8.8.8.8", "1:2:3:4:5:6:7:8"].filter(isNonPublicHost)).toEqual([]);
});

test.each([
  [" ", "网页地址不能为空。"],
  [`https://a.cn/${"x".repeat(8192)}`, "网页地址超过 8192 个字符。"],
  ["a.cn", "不是有效的网页地址，需要完整的 http 或 https 地址。"],
  ["ftp://a.cn", "只能读取 http 或 https 网页地址。"],
  ["https://me@a.cn", "网页地址不能带用户名或密码。"],
])("gives the reason of refusal %#", (url, reason) => {
  expect(check(url)).toEqual({ ok: false, reason });
});

test("normalises the URL and drops its fragment", () => {
  expect(check(" HTTPS://A.cn?q=1# ")).toEqual({ ok: true, url: "https://a.cn/?q=1" });
});
