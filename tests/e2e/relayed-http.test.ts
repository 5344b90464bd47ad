/*
 * Sends HTTP requests through a helper running in a browser page, against local servers whose
 * handlers each test supplies itself. A fresh device and page are set up before every test. A send
 * resolves once the status and headers are known, and each read then gives the next piece of the
 * latest answer's text, or null at its end.
 */
import { once } from "node:events";
import type { ServerResponse } from "node:http";
import { gzipSync } from "node:zlib";
import { beforeEach, describe, expect, inject, test } from "vitest";
import type { PageHttp } from "../support/browser/http.page";
import { inPage } from "../support/browser/in-page";
import { browserForTests } from "../support/browser/pages";
import { standInServer } from "../support/servers/stand-in";

describe("HTTP from the page", () => {
  const browser = browserForTests();
  let http: PageHttp;
  beforeEach(async () => {
    const page = await (await browser.newDevice()).newPage();
    // Navigation comes before the helper, since it replaces the document and everything loaded
    // into it.
    await page.goto(inject("app"));
    http = inPage(page, `${inject("sources")}/tests/support/browser/http.page.ts`, "http");
  });

  test("the first words arrive before the last are written, and an abort stops the other side", async () => {
    let answer: ServerResponse | undefined;
    const url = await standInServer((_, response) => {
      answer = response;
      // Without an end() the answer stays open, so the first read can't depend on its completion.
      response.write("他推开门。");
    });
    await http.send(url, {});
    expect(await http.read()).toBe("他推开门。");
    answer?.write("屋里没有人。");
    expect(await http.read()).toBe("屋里没有人。");

    // The listener is attached before the abort, because once() misses a close that has already
    // happened.
    const stopped = answer && once(answer, "close");
    await http.abort();
    await stopped;
    await expect(http.read()).rejects.toThrow(/abort/i);
  });

  test("ten replies stream at once, and leave room for a search beside them", async () => {
    const url = await standInServer((request, response) => {
      if (request.url === "/stream") response.write("雨");
      else response.end("从未读取");
    });
    // Each round leaves one endless stream and one unread answer behind; browsers commonly allow
    // about six HTTP/1.1 connections per host.
    for (let stream = 0; stream < 10; stream += 1) {
      await http.send(`${url}/unread`, {});
      await http.send(`${url}/stream`, {});
      expect(await http.read()).toBe("雨");
    }
    expect(await http.send(`${url}/search`, {})).toMatchObject({ status: 200 });
  });

  test("request and answer pass as they are, redirects and compressed bodies too", async () => {
    const received: unknown[] = [];
    const url = await standInServer(async (request, response) => {
      const { method, url, headers } = request;
      const body = (await request.setEncoding("utf8").toArray()).join("");
      received.push([
        method,
        url,
        headers["user-agent"],
        headers.authorization,
        headers.origin,
        body,
      ]);
      response
        .writeHead(307, "Over There", {
          location: "https://elsewhere.example/",
          "retry-after": "3",
          "content-encoding": "gzip",
        })
        .end(gzipSync("请走那边"));
    });
    const request = {
      method: "PROPFIND",
      headers: { "User-Agent": "Quillmere", Authorization: "Bearer key" },
      body: "<propfind/>",
    };
    const answer = await http.send(`${url}/稿?a=1`, { ...request, redirect: "manual" });
    expect(answer).toMatchObject({
      status: 307,
      statusText: "Over There",
      headers: { location: "https://elsewhere.example/", "retry-after": "3" },
    });
    expect(await http.read()).toBe("请走那边");
    // One entry means no preflight reached the server, and undefined that no Origin header did; 稿
    // is sent as its UTF-8 bytes E7 A8 BF.
    expect(received).toEqual([
      ["PROPFIND", "/%E7%A8%BF?a=1", "Quillmere", "Bearer key", undefined, "<propfind/>"],
    ]);

    await expect(http.send(url, request)).rejects.toThrow(/redirect/);
  });

  test("an empty body succeeds; a truncated body or a refused connection fails", async () => {
    // Destroying the socket after the first piece leaves a chunked body without its final chunk,
    // which must not pass for a normal end.
    const url = await standInServer((request, response) => {
      if (request.url === "/empty") response.writeHead(204).end();
      else response.write("半", () => response.destroy());
    });
    expect(await http.send(`${url}/empty`, {})).toMatchObject({ status: 204 });
    expect(await http.read()).toBeNull();

    // Reads up to null, so a truncation mistaken for the end would resolve and fail the test.
    const cut = async () => {
      await http.send(`${url}/cut`, {});
      while ((await http.read()) !== null);
    };
    await expect(cut()).rejects.toThrow();
    await expect(http.send("http://127.0.0.1:9/", {})).rejects.toThrow(/No answer/);
  });
});
