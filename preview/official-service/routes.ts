import type { IncomingHttpHeaders, ServerResponse } from "node:http";

/** One request, read to its end. */
export interface Call {
  readonly method: string;
  /** Without the query. */
  readonly path: string;
  readonly query: URLSearchParams;
  readonly headers: IncomingHttpHeaders;
  /** What follows "Bearer " in the Authorization header. */
  readonly token: string | undefined;
  /** Parsed JSON; undefined without a body. */
  readonly body: unknown;
}

/** JSON, or a function that writes the response itself, as a stream does. */
export type Answer =
  { readonly status: number; readonly json?: unknown } | ((response: ServerResponse) => unknown);

export interface Route {
  readonly method: string;
  /** Matches a whole path. Its groups are handed to `answer`, decoded. */
  readonly pattern: RegExp;
  answer(call: Call, ...groups: string[]): Answer | Promise<Answer>;
}

/** Thrown by a route to answer with an error. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    readonly code = "refused",
  ) {
    super(`${status} ${code}`);
  }

  get answer(): Answer {
    return { status: this.status, json: { error: { code: this.code } } };
  }
}

/** `path` is a regular expression. */
export function route(method: string, path: string, answer: Route["answer"]): Route {
  return { method, pattern: new RegExp(`^${path}$`), answer };
}

/** A route of the community's API. What it returns goes into the envelope; nothing gives a 204. */
export function marketRoute(
  method: string,
  path: string,
  dataOf: (call: Call, ...groups: string[]) => unknown,
): Route {
  return route(method, `/market/v1${path}`, (call, ...groups) => {
    const data = dataOf(call, ...groups);
    return data === undefined ? { status: 204 } : { status: 200, json: { data } };
  });
}

export function pageOf<T>(all: readonly T[], query: URLSearchParams, show: (item: T) => unknown) {
  const page = Number(query.get("page") ?? 1);
  const size = Number(query.get("page_size") ?? 20);
  const items = all.slice((page - 1) * size, page * size).map(show);
  return {
    items,
    page,
    page_size: size,
    total: all.length,
    total_pages: Math.ceil(all.length / size),
  };
}
