interface TouchMarginProps {
  readonly by: number;
}

/** Enlarges a control's hit area in a browser; on the phone `hitSlop` does that. */
export function TouchMargin(_: TouchMarginProps) {
  return null;
}
