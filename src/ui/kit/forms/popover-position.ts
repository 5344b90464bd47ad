/*
 * Computes where a popover goes and how large it may get, from plain numbers and without touching
 * any view. It first fits the width and the left edge into the safe area, then measures the room
 * on both sides of the anchor and picks one.
 */
import type { Frame } from "@/ui/kit/frame-in-window";
import { spacing } from "@/ui/theme/design-tokens";

interface Insets {
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
  readonly left: number;
}

export interface ContainerSize {
  readonly width: number;
  readonly height: number;
}

/**
 * Has either `top` or `bottom`. A panel that opens upwards is fixed by its bottom, so it stays
 * next to the anchor however short its content is.
 */
export type FormPopoverPosition = {
  readonly left: number;
  readonly width: number;
  readonly maxHeight: number;
} & ({ readonly top: number } | { readonly bottom: number });

export const FORM_POPOVER_MINIMUM_WIDTH = 280;
const ENOUGH_SPACE = 240;
const MAXIMUM_HEIGHT = 440;

/**
 * Below the anchor if there is enough space, else on the side with more; always in the safe area.
 *
 * The anchor's frame is relative to the container.
 */
export function getFormPopoverPosition(
  anchor: Frame,
  container: ContainerSize,
  insets: Insets,
  minimumWidth = FORM_POPOVER_MINIMUM_WIDTH,
): FormPopoverPosition {
  const margin = spacing.xs;
  const gap = spacing.xxs;
  const leftEdge = insets.left + margin;
  const rightEdge = container.width - insets.right - margin;
  const topEdge = insets.top + margin;
  const bottomEdge = container.height - insets.bottom - margin;

  // The safe area wins over the minimum width: 600 asked for in a container of 400 with margins of
  // 8 gives 384.
  const width = Math.max(0, Math.min(Math.max(anchor.width, minimumWidth), rightEdge - leftEdge));
  const left = Math.max(leftEdge, Math.min(anchor.x, rightEdge - width));
  // Clamping keeps an anchor that is scrolled out of sight from pulling the panel off the screen
  // with it.
  const below = clamp(anchor.y + anchor.height + gap, topEdge, bottomEdge);
  const above = clamp(anchor.y - gap, topEdge, bottomEdge);
  const spaceBelow = Math.max(0, bottomEdge - below);
  const spaceAbove = Math.max(0, above - topEdge);

  if (spaceBelow >= ENOUGH_SPACE || spaceBelow >= spaceAbove) {
    return { left, width, top: below, maxHeight: Math.min(spaceBelow, MAXIMUM_HEIGHT) };
  }
  // `bottom` counts from the container's lower edge: 800 high with `above` at 596 gives 204.
  const bottom = container.height - above;
  return { left, width, bottom, maxHeight: Math.min(spaceAbove, MAXIMUM_HEIGHT) };
}

function clamp(value: number, min: number, max: number): number {
  return Math.max(min, Math.min(value, max));
}
