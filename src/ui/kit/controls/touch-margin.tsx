interface TouchMarginProps {
  readonly by: number;
}

/** Lets a small control take presses around itself in a browser; on the phone its `hitSlop` does. */
export function TouchMargin(_: TouchMarginProps) {
  return null;
}
