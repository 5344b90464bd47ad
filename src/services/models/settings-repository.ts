import type { ModelSettings } from "@/domain/models/settings";

export interface ModelSettingsRepository {
  saveModelSettings(settings: ModelSettings): Promise<void>;
}

/**
 * Leaves the previous settings on disk when it fails. A write can fail after the file was replaced,
 * when it is read back; the caller then restores the old keys, which must not meet new addresses.
 */
export async function replaceModelSettings(
  repository: ModelSettingsRepository,
  previous: ModelSettings,
  next: ModelSettings,
): Promise<void> {
  try {
    await repository.saveModelSettings(next);
  } catch (failure) {
    // On a full disk this fails too, and then the file was never replaced.
    await repository.saveModelSettings(previous).catch(() => {});
    throw failure;
  }
}
