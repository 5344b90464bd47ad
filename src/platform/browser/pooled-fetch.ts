/**
 * A browser opens six connections to one host and queues the other requests while their time-outs
 * run, but a team streams up to ten replies at once. Requests with and without credentials have a
 * connection pool each, so using both gives twelve.
 */
const pools = {
  omit: { credentials: "omit", open: 0 },
  include: { credentials: "include", open: 0 },
} satisfies Record<string, { credentials: RequestCredentials; open: number }>;

/** Enough for a short body to end, and so to stop counting, although nobody reads it. */
const READ_AHEAD_CHUNKS = 16;

/** `fetch` to the page's own host, through the connection pool that has fewer open requests. */
export async function pooledFetch(path: string, request: RequestInit): Promise<Response> {
  const pool = pools.omit.open <= pools.include.open ? pools.omit : pools.include;
  const release = () => {
    pool.open -= 1;
  };
  pool.open += 1;
  const response = await fetch(path, { ...request, credentials: pool.credentials }).catch(
    (failure) => {
      release();
      throw failure;
    },
  );
  if (response.body === null) {
    release();
    return response;
  }
  const { readable, writable } = new TransformStream({}, {}, { highWaterMark: READ_AHEAD_CHUNKS });
  response.body.pipeTo(writable).then(release, release); // the reader gets a failure from `readable`
  return new Response(readable, response);
}
