import type { Random } from "@/platform/platform";

/** For every device whose engine brings the web's own `crypto`. */
export const webRandom: Random = {
  uuid: () => crypto.randomUUID(),
  bytes: (count) => crypto.getRandomValues(new Uint8Array(count)),
};
