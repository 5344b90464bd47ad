import { once } from "node:events";
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { request } from "node:http";
import { createServer } from "node:net";
import { networkInterfaces, tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { encodeHead, RELAY_HEAD, RELAY_PATH, RELAY_TOKEN } from "@/platform/browser/relay-protocol";
import { standInServer } from "../tests/support/servers/stand-in";
import { type PreviewHost, startPreviewHost } from "./host";

const onTheNetwork = Object.values(networkInterfaces())
  .flatMap((addresses) => addresses ?? [])
  .filter(({ internal, family }) => !internal && family === "IPv4");
const hasIpv6 = Object.values(networkInterfaces())
  .flat()
  .some((one) => one?.address === "::1");

describe("the preview host", () => {
  let site: string;
  let host: PreviewHost;
  beforeEach(async () => {
    site = await mkdtemp(join(tmpdir(), "site-"));
    await mkdir(join(site, "assets"));
    await writeFile(join(site, "index.html"), "<head></head>the app");
    await writeFile(join(site, "assets/a b.txt"), "an asset");
    host = await startHost();
    onTestFinished(() => rm(site, { recursive: true }));
  });

  async function startHost(): Promise<PreviewHost> {
    const started = await startPreviewHost(site, 0);
    onTestFinished(started.close);
    return started;
  }

  test("serves files by name and the app for its own screens", async () => {
    expect(await call(host, "/assets/a%20b.txt")).toMatchObject({ text: "an asset" });
    expect((await call(host, "/settings/model?x=1")).text).toContain("the app");
    for (const path of ["/assets/gone.png", "/../host.ts", "/%2e%2e/%2e%2e/host.ts", "//host.ts"]) {
      expect(await call(host, path), path).toMatchObject({ status: 404 });
    }
  });

  test("keeps works under one name and turns strange names away", async () => {
    const { port } = new URL(host.address);
    const byNumber = await call(host, "/settings", { host: `127.0.0.1:${port}` });
    expect(byNumber).toMatchObject({ status: 307, location: `${host.address}/settings` });
    expect(await call(host, "/", { host: `evil.example:${port}` })).toMatchObject({ status: 403 });
  });

  test("lets no page at another port frame the app", async () => {
    const { headers } = await fetch(host.address);
    expect(headers.get("content-security-policy")).toBe("frame-ancestors 'self'");
  });

  test.skipIf(!hasIpv6)("leaves [::1], where browsers look first, to nobody else", async () => {
    const port = Number(new URL(host.address).port);
    expect(await fetch(`http://[::1]:${port}`)).toMatchObject({ status: 403 });
    await host.close();
    const stranger = createServer().listen(port, "::1");
    onTestFinished(() => void stranger.close());
    await once(stranger, "listening");
    await expect(startPreviewHost(site, port)).rejects.toThrow("EADDRINUSE");
  });

  test.skipIf(onTheNetwork.length === 0)("answers nobody on the network", async () => {
    const { port } = new URL(host.address);
    for (const { address } of onTheNetwork) {
      await expect(fetch(`http://${address}:${port}`), address).rejects.toThrow();
    }
  });

  test("relays for the page of this start, to http and https, and for no other", async () => {
    const reached: (string | undefined)[] = [];
    const upstream = await standInServer((asked, response) => {
      reached.push(asked.url);
      if (asked.url === "/switch") response.writeHead(101, UPGRADE).end();
      else response.end("a secret of this machine");
    });
    const levels = ["debug", "log", "info", "warn", "error"] as const;
    const logged = levels.map((level) => vi.spyOn(console, level));
    const asThePage = { origin: host.address, [RELAY_TOKEN]: await tokenOf(host) };
    const asking = (url: string, method = "GET", headers = {}) => ({
      [RELAY_HEAD]: encodeHead({ url, method, headers }),
    });
    const relayed = (changed: Readonly<Record<string, string>>, method = "POST") =>
      call(host, RELAY_PATH, { ...asThePage, ...asking(`${upstream}/`), ...changed }, method);

    expect(await relayed({})).toMatchObject({ status: 200, text: "a secret of this machine" });
    const refused = {
      "another host": await relayed({ host: "evil.example" }),
      "another origin": await relayed({ origin: "http://evil.example" }),
      "no origin": await relayed({ origin: "" }),
      "the page of another start": await relayed({
        [RELAY_TOKEN]: await tokenOf(await startHost()),
      }),
      "no token": await relayed({ [RELAY_TOKEN]: "" }),
      "a link": await relayed({}, "GET"),
      "a file": await relayed(asking("file:///etc/passwd")),
      "another protocol": await relayed(asking("ftp://127.0.0.1/")),
      "no address": await relayed(asking("nowhere")),
      "no request": await relayed({ [RELAY_HEAD]: "%" }),
      "a header that cannot go out": await relayed(asking(upstream, "GET", { "x-key": "密钥" })),
      "a header out of place": await relayed(asking(upstream, "PUT", { trailer: "x" })),
      "an answer that is none": await relayed(asking(`${upstream}/switch`)),
    };
    expect(Object.entries(refused).filter(([, { status }]) => status < 400)).toEqual([]);
    expect(reached).toEqual(["/", "/switch"]);
    expect(logged.flatMap(({ mock }) => mock.calls)).toEqual([]);
  });
});

const UPGRADE = { connection: "upgrade", upgrade: "something-else" };

interface Answer {
  readonly status: number;
  readonly location: string | undefined;
  readonly text: string;
}

/** As `fetch`, which would not let us lie about the host. */
function call(host: PreviewHost, path: string, headers = {}, method = "GET"): Promise<Answer> {
  const { host: name, port } = new URL(host.address);
  return new Promise((resolve, reject) => {
    const options = { host: "127.0.0.1", port, path, method, headers: { host: name, ...headers } };
    const sent = request(options, (answer) => {
      let text = "";
      answer.setEncoding("utf8").on("data", (piece) => {
        text += piece;
      });
      const { statusCode: status = 0, headers } = answer;
      answer.on("end", () => resolve({ status, location: headers.location, text }));
    });
    sent.on("error", reject).end();
  });
}

async function tokenOf(host: PreviewHost): Promise<string> {
  const { text } = await call(host, "/");
  return /relay-token" content="(\w+)"/.exec(text)?.[1] ?? "";
}
