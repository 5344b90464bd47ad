/*
 * Covers the public data of the official service: the base address, the alert file and the
 * comparison of version numbers. Each table row is a case with its expected result, and the
 * functions are called directly, without a network.
 */
import { expect, test } from "vitest";
import { parseAppAlerts } from "./alerts";
import { publicDataBaseUrl } from "./base-url";
import { hasNewAppVersion, versionOlder } from "./versions";

test.each([
  [" https://a.cn/api/v1/ ", "https://a.cn/api"],
  ["http://a.cn/v1beta", "http://a.cn"],
  ["https://a.cn/", "https://a.cn"],
  ...["https://a.cn?x=1", "https://a.cn#x", "https://u@a.cn", "ftp://a.cn", "a.cn", 1].map(
    (unusable) => [unusable, ""],
  ),
])("the base of %s is %j", (address, base) => {
  // The first row is trimmed, then loses its trailing slash, and then /v1, which is cut at the end
  // of the path alone.
  expect(publicDataBaseUrl(address)).toBe(base);
});

test("the app's own list wins even when it is empty, and a bad list fails the file", () => {
  expect(parseAppAlerts({ desketop: [" 甲 "] })).toEqual({ messages: ["甲"] });
  expect(parseAppAlerts({ desketop: ["甲"], app: [] })).toEqual({ messages: [] });
  // The first file lacks the required list, the second has a message that trims to nothing, and
  // the third has an app list that is no array, which is an error and not a missing list.
  for (const file of [{ app: ["甲"] }, { desketop: [" "] }, { desketop: [], app: "甲" }]) {
    expect(() => parseAppAlerts(file)).toThrow("官方公告格式无效");
  }
});

test.each([
  ["appLatestVersion", " V1.4.0-beta.2 ", "1.4.0-beta.2"],
  ["appLatestVersion", "1.4", undefined],
  ["pcLatestVersion", 2, undefined],
  ["officialDocsUrl", " https://a.cn/docs#start ", "https://a.cn/docs#start"],
  ["officialDocsUrl", "http://a.cn", undefined],
  ["officialDocsUrl", "https://a.cn/?x=1", undefined],
  ["officialDocsUrl", "https://a.cn\\@b.cn", undefined],
  ["officialDocsUrl", "javascript:alert(1)", undefined],
] as const)("%s %j is read as %j", (member, value, read) => {
  expect(parseAppAlerts({ desketop: [], [member]: value })[member]).toBe(read);
});

test.each([
  ["1.9.0", "1.10.0", true, true],
  ["1.10.0", "1.9.0", false, false],
  ["1.2.0", "1.2.0", false, false],
  ["1.3.0", "1.4.0-beta.1", true, false],
  ["1.2.3-beta", "1.2.4", true, false],
  ["1.2", "1.2.0", false, false],
  ["1", "1.0.1", true, false],
])("%s against %s: older %s, an update %s", (current, latest, isOlder, isUpdate) => {
  // An older version doesn't imply an update: 1.2.3-beta is older than 1.2.4, yet a running
  // pre-release is offered none.
  expect(versionOlder(current, latest)).toBe(isOlder);
  expect(hasNewAppVersion(latest, current)).toBe(isUpdate);
});
