import type { Platform } from "@/platform/platform";

/** What the screens may ask of the app. */
export interface QuillmereApp {
  /** False while another window has the author's works open. */
  openWorkspace(): Promise<boolean>;
}

/** Builds the whole app over one device; the only place where its parts are joined. */
export function composeApp(platform: Platform): QuillmereApp {
  return { openWorkspace: () => platform.claimWorkspace() };
}
