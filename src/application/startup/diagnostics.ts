import type { AppConfiguration, Clock } from "@/platform/platform";

/** Logs when each step of the start was reached, in builds that ask for it. */
export type MarkStartup = (step: string) => void;

export function createStartupDiagnostics(
  { startupDiagnostics }: Pick<AppConfiguration, "startupDiagnostics">,
  clock: Pick<Clock, "elapsed">,
): MarkStartup {
  const begun = clock.elapsed();
  return (step) => {
    if (startupDiagnostics !== true) return;
    console.info(`[QuillmereStartup] ${step} ${Math.round(clock.elapsed() - begun)}`);
  };
}
