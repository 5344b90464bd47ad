import type { Sharing } from "@/platform/platform";

/** A browser reads the address after the click has returned, and doesn't say when. */
const DOWNLOAD_GRACE_MS = 60_000;

/** Few browsers can share a file, so it is downloaded. */
export const browserSharing: Sharing = {
  isAvailable: async () => true,

  async shareFile({ name, bytes, mediaType }) {
    const href = URL.createObjectURL(new Blob([bytes], { type: mediaType }));
    Object.assign(document.createElement("a"), { href, download: name }).click();
    setTimeout(() => URL.revokeObjectURL(href), DOWNLOAD_GRACE_MS);
  },
};
