/** Something that was wrong, or was repaired, when the workspace was opened. */
export interface RecoveryWarning {
  /** "registry-sync" is routine and not shown to the author. */
  readonly kind: "registry-sync" | "recovery";
  readonly message: string;
}

export function recoveryWarning(message: string): RecoveryWarning {
  return { kind: "recovery", message };
}

export function registrySyncWarning(message: string): RecoveryWarning {
  return { kind: "registry-sync", message };
}
