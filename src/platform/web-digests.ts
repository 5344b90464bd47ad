import type { Digests } from "@/platform/platform";

/** For every device whose engine has Web Crypto. */
export const webDigests: Digests = {
  sha256: async (bytes) => new Uint8Array(await crypto.subtle.digest("SHA-256", bytes)),
};
