import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { request } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { encodeHead, RELAY_HEAD, RELAY_PATH, RELAY_TOKEN } from "@/platform/browser/relay-protocol";
import { standInServer } from "../tests/support/stand-in-server";
import { type PreviewHost, startPreviewHost } from "./host";

interface Call {
  readonly path?: string;
  readonly method?: string;
  readonly headers?: Readonly<Record<string, string>>;
}

describe("the preview host", () => {
  let host: PreviewHost;
  beforeEach(async () => {
    const site = await mkdtemp(join(tmpdir(), "site-"));
    await mkdir(join(site, "assets"));
    await writeFile(join(site, "index.html"), "<head></head>the app");
    await writeFile(join(site, "assets/a b.txt"), "an asset");
    host = await startPreviewHost(site, 0);
    onTestFinished(async () => {
      await host.close();
      await rm(site, { recursive: true });
    });
  });

  /** As `fetch`, which would not let us lie about the host. */
  function call({ path = "/", method = "GET", headers = {} }: Call) {
    return new Promise<{ status: number; location: string | undefined; text: string }>(
      (resolve, reject) => {
        const sent = request(host.address.replace("localhost", "127.0.0.1"), {
          path,
          method,
          headers: { host: new URL(host.address).host, ...headers },
        });
        sent.on("error", reject);
        sent.on("response", async (answer) => {
          const text = (await answer.setEncoding("utf8").toArray()).join("");
          resolve({ status: answer.statusCode ?? 0, location: answer.headers.location, text });
        });
        sent.end();
      },
    );
  }

  test("serves files by name and the app for its own screens", async () => {
    expect(await call({ path: "/assets/a%20b.txt" })).toMatchObject({ text: "an asset" });
    expect((await call({ path: "/settings/model?x=1" })).text).toContain("the app");
    for (const path of ["/assets/gone.png", "/../host.ts", "/%2e%2e/%2e%2e/host.ts", "//host.ts"]) {
      expect(await call({ path }), path).toMatchObject({ status: 404 });
    }
  });

  test("keeps works under one name and turns strange names away", async () => {
    const { port } = new URL(host.address);
    const byNumber = await call({ path: "/settings", headers: { host: `127.0.0.1:${port}` } });
    expect(byNumber).toMatchObject({ status: 307, location: `${host.address}/settings` });
    expect(await call({ headers: { host: `evil.example:${port}` } })).toMatchObject({
      status: 403,
    });
  });

  test("relays for the page of this start, to http and https, and for nobody else", async () => {
    const reached = vi.fn();
    const upstream = await standInServer((_, response) => {
      reached();
      response.end("a secret of this machine");
    });
    const token = /relay-token" content="(\w+)"/.exec((await call({})).text)?.[1] ?? "";
    const asFromPage = {
      origin: host.address,
      [RELAY_TOKEN]: token,
      [RELAY_HEAD]: encodeHead({ url: upstream, method: "GET", headers: {} }),
    };
    const relayed = (changed: Readonly<Record<string, string>>, method = "POST") =>
      call({ path: RELAY_PATH, method, headers: { ...asFromPage, ...changed } });
    const to = (url: string, headers = {}) => ({
      [RELAY_HEAD]: encodeHead({ url, method: "GET", headers }),
    });

    expect(await relayed({})).toMatchObject({ status: 200, text: "a secret of this machine" });
    const refused = {
      "another host": await relayed({ host: "evil.example" }),
      "another origin": await relayed({ origin: "http://evil.example" }),
      "no origin": await relayed({ origin: "" }),
      "a guessed token": await relayed({ [RELAY_TOKEN]: "0".repeat(64) }),
      "no token": await relayed({ [RELAY_TOKEN]: "" }),
      "a link": await relayed({}, "GET"),
      "a file": await relayed(to("file:///etc/passwd")),
      "another protocol": await relayed(to("ftp://127.0.0.1/")),
      "no address": await relayed(to("nowhere")),
      "no request": await relayed({ [RELAY_HEAD]: "%" }),
      "a header that cannot go out": await relayed(to(upstream, { "x-key": "密钥" })),
    };
    expect(Object.entries(refused).filter(([, { status }]) => status < 400)).toEqual([]);
    expect(reached).toHaveBeenCalledTimes(1);
  });
});
