/** Something that was wrong, or was repaired, when the workspace was opened. */
export interface RecoveryWarning {
  /** A registry that follows its works' files is routine; the author is shown only the rest. */
  readonly kind: "registry-sync" | "recovery";
  readonly message: string;
}

export function recoveryWarning(message: string): RecoveryWarning {
  return { kind: "recovery", message };
}

export function registrySyncWarning(message: string): RecoveryWarning {
  return { kind: "registry-sync", message };
}
