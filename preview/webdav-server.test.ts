import { expect, onTestFinished, test } from "vitest";
import {
  decodeHead,
  encodeHead,
  RELAY_HEAD,
  type RelayedAnswer,
} from "@/platform/browser/relay-protocol";
import { standInServer } from "../tests/support/servers/stand-in";
import { relay } from "./relay";
import { startWebDavServer } from "./webdav-server";

test("the relay passes WebDAV to the stand-in over TLS", async () => {
  const server = await startWebDavServer();
  onTestFinished(server.close);
  const host = await standInServer((request, response) => relay(request, response));
  async function relayed(method: string, url: string, body?: string) {
    const headers = { Authorization: `Basic ${btoa("author:secret")}`, Depth: "1" };
    const answer = await fetch(host, {
      method: "POST",
      headers: { [RELAY_HEAD]: encodeHead({ url, method, headers }) },
      ...(body && { body }),
    });
    const head = answer.headers.get(RELAY_HEAD);
    return { status: head && decodeHead<RelayedAnswer>(head).status, text: await answer.text() };
  }

  const [folder, file] = [`${server.endpoint}a/`, `${server.endpoint}a/b.json`];
  expect(await relayed("MKCOL", folder)).toMatchObject({ status: 201 });
  expect(await relayed("PUT", file, "正文")).toMatchObject({ status: 201 });
  expect(await relayed("GET", file)).toEqual({ status: 200, text: "正文" });
  expect((await relayed("PROPFIND", folder)).text).toContain("/dav/a/b.json");
  expect(await relayed("DELETE", file)).toMatchObject({ status: 200 });
});
