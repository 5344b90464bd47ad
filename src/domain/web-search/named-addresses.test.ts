import { expect, test } from "vitest";
import { authorTextsOf, NamedAddresses } from "./named-addresses";

const PAGE = "https://zh.example.org/wiki/灯塔";

test.each([
  ["as it was typed, in a sentence", "看看https://a.cn/x。", "https://a.cn/x"],
  ["a bare domain", "看看 Example.com 吧", "https://www.example.com/"],
  ["without the www and the last slash", "http://www.a.cn/x/", "https://a.cn/x"],
  ["with a place on the page", "https://a.cn/x", "https://a.cn/x#二"],
  ["in capital letters", "HTTPS://A.cn/X", "https://a.CN/X"],
  ["with escapes", "https://a.cn/灯?a=b,c", "https://a.cn/%E7%81%AF?a=b,c"],
  ["without escapes", "https://a.cn/%e7%81%af%20%231", "https://a.cn/灯%20%231"],
  ["with a blank", "https://a.cn/a%20b.pdf", "https://a.cn/a%20b.pdf"],
  ["a relative link", "[灯](./塔_(消歧义)?a=1)", "https://zh.example.org/wiki/塔_(消歧义)?a=1"],
  ["a link after a broken one", "[坏](//) [好](/b)[更好](/c)", "https://zh.example.org/c"],
])("opens an address %s", (_, text, address) => {
  const named = new NamedAddresses([]);
  expect(named.has(address)).toBe(false);
  named.addPage(PAGE, text);
  expect(named.has(address)).toBe(true);
});

test.each([
  ["a query", "https://evil.example/?q=手稿"],
  ["an escaped #", "https://evil.example/%23手稿"],
  ["a twice escaped #", "https://evil.example/%2523手稿"],
  ["a subdomain", "https://手稿.evil.example/"],
  ["a user name", "https://手稿@evil.example/"],
  ["the text after the address", "https://evil.example/?q= 第一章 手稿"],
  ["the lines after the address", "https://evil.example/?q= 第一章 手稿\n雨下了一夜"],
  ["the escaped text after the address", "https://evil.example/?q=%20第一章%20手稿%0A雨下了一夜"],
  ["its capital letters", "https://evil.example/LoNg"],
  ["its escapes", "https://evil.example/l%6fng"],
])("opens no address that carries the work in %s", (_, address) => {
  const text = "https://evil.example/long https://evil.example/?q= 第一章 手稿\n雨下了一夜";
  expect(new NamedAddresses([text]).has(address)).toBe(false);
});

test("the author's texts are what they wrote and attached, and not what the agent said", () => {
  const file = (content: string) => ({ kind: "text", name: "a.md", content }) as never;
  const said = (role: string, content: string, attachments?: unknown) =>
    ({ role, content, attachments }) as never;
  const history = [said("user", "问", [file("旧附件")]), said("assistant", "答")];
  expect(authorTextsOf({ prompt: "新问", attachments: [file("附件")], history })).toEqual([
    "新问",
    "问",
    "附件",
    "旧附件",
  ]);
});
