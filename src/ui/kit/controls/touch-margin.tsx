export interface TouchMarginProps {
  readonly by: number;
  /** At the left and right, where other controls stand close. */
  readonly sideways?: number;
}

/** Enlarges a control's hit area in a browser; on the phone `hitSlop` does that. */
export function TouchMargin(_: TouchMarginProps) {
  return null;
}
