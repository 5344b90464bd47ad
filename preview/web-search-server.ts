import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";

/** A stand-in for the search provider, with a few pages of its own. */
export interface WebSearchServer {
  readonly baseUrl: string;
  readonly requests: readonly WebSearchServerRequest[];
  /** Each of the next requests gets one of these in place of the plain answer. */
  next(...answers: readonly ScriptedAnswer[]): void;
  /** Points a URL of the provider's search tools here, and leaves any other as it is. */
  reroute(url: string): string;
  close(): Promise<void>;
}

export interface WebSearchServerRequest {
  readonly path: string;
  readonly authorization: string | undefined;
  readonly body: { readonly query?: string; readonly count?: number; readonly url?: string };
}

export interface ScriptedAnswer {
  /** `Infinity` never answers. */
  readonly delayMs?: number;
  readonly status?: number;
  readonly headers?: Readonly<Record<string, string>>;
  /** A text is sent as it is, anything else as JSON. */
  readonly body?: unknown;
  /** Drops the connection in the middle of the body. */
  readonly cutOff?: boolean;
}

const PROVIDER_TOOLS = "https://api.deepseek.com/v1/tools/";

const PAGES = [
  {
    title: "灯塔的历史",
    url: "https://history.example.com/lighthouse",
    site_name: "示例百科",
    date: "2025-03-05T08:00:00Z",
    content: "早期的灯塔烧木柴和煤。\n\n后来改用油灯，再由透镜把光聚成一束。",
  },
  {
    title: "守塔人的一天",
    url: "https://stories.example.org/keeper",
    site_name: "示例杂志",
    content: "守塔人黄昏点灯，夜里每两个小时上一次发条，天亮后擦拭透镜。",
  },
  {
    title: "江南的梅雨",
    url: "https://weather.example.net/plum-rain",
    content: "梅雨多在六月中旬开始，前后二十来天。",
  },
];

/** Accepts the given key; without one, any key that begins with "sk-". */
export async function startWebSearchServer(apiKey?: string): Promise<WebSearchServer> {
  const requests: WebSearchServerRequest[] = [];
  const scripted: ScriptedAnswer[] = [];
  const isAuthorized = (header = "") =>
    apiKey === undefined ? header.startsWith("Bearer sk-") : header === `Bearer ${apiKey}`;

  async function answer(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const { url: path = "", headers } = incoming;
    const request = {
      path,
      authorization: headers.authorization,
      body: JSON.parse(await text(incoming)),
    };
    requests.push(request);
    const plain = isAuthorized(request.authorization) ? plainAnswer(request) : { status: 401 };
    const { delayMs = 0, ...chosen } = { ...plain, ...scripted.shift() };
    if (delayMs === 0) send(response, chosen);
    else if (Number.isFinite(delayMs)) setTimeout(() => send(response, chosen), delayMs);
  }

  const server = createServer((request, response) => {
    answer(request, response).catch(() => send(response, { status: 400 })); // not a JSON object
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  server.unref(); // it serves a host or a test, and ends with it
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    baseUrl,
    requests,
    next: (...answers) => void scripted.push(...answers),
    reroute: (url) =>
      url.startsWith(PROVIDER_TOOLS)
        ? `${baseUrl}/v1/tools/${url.slice(PROVIDER_TOOLS.length)}`
        : url,
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}

function plainAnswer({ path, body }: WebSearchServerRequest): ScriptedAnswer {
  if (path === "/v1/tools/search") {
    return body.query
      ? { body: { results: search(body.query).slice(0, body.count) } }
      : { status: 400 };
  }
  const page = path === "/v1/tools/fetch" && PAGES.find(({ url }) => url === body.url);
  return page ? { body: page } : { status: 404 };
}

/** The pages that hold one of the words; all of them when none does, so that any query finds some. */
function search(query: string) {
  const words = query.trim().split(/\s+/);
  const found = PAGES.filter(({ title, content }) =>
    words.some((word) => (title + content).includes(word)),
  );
  return (found.length > 0 ? found : PAGES).map(({ content, ...page }) => ({
    ...page,
    snippet: content.split("\n")[0],
  }));
}

function send(response: ServerResponse, answer: ScriptedAnswer): void {
  const { status = 200, headers, body = {}, cutOff } = answer;
  const bytes = Buffer.from(typeof body === "string" ? body : JSON.stringify(body));
  response.writeHead(status, { "content-type": "application/json", ...headers });
  if (cutOff) response.write(bytes.subarray(0, bytes.length >> 1), () => response.destroy());
  else response.end(bytes);
}
