/*
 * Lets a class name start the movement in CSS, and a timer tell the parent when closing is over.
 * `animated` isn't read here, as the stylesheet decides about motion.
 */
import { useEffect, useEffectEvent } from "react";
import type { DrawerSlideProps } from "./slide";

/**
 * Uses CSS transitions: a scripted animation would stall while React renders the works. The media
 * query also honours reduced motion.
 */
export function DrawerSlide({ backdrop, panel, width, open, onClosed }: DrawerSlideProps) {
  const notifyClosed = useEffectEvent(onClosed);
  // The timer runs even where no transition does, so onClosed still comes under reduced motion.
  // Reopening within the 180 ms clears it.
  useEffect(() => {
    if (open) return;
    const timer = setTimeout(() => notifyClosed(), CLOSING_MS);
    return () => clearTimeout(timer);
  }, [open]);
  return (
    <div className={open ? "drawer-slide" : "drawer-slide closing"}>
      <style href="drawer-slide" precedence="default">
        {STYLE}
      </style>
      <div className="drawer-backdrop">{backdrop}</div>
      <div className="drawer-panel" style={{ width }}>
        {panel}
      </div>
    </div>
  );
}

/**
 * Shared by the timer and the closing transition, so the two end together. It must be declared
 * before STYLE, which reads it as the module loads.
 */
const CLOSING_MS = 180;
/**
 * The starting style gives the first render something to move from; without it the panel would
 * appear already open.
 */
const STYLE = `
  .drawer-slide > div { position: absolute; inset: 0; display: flex; flex-direction: column; }
  .drawer-slide > .drawer-panel { right: auto; }
  .drawer-slide.closing > .drawer-backdrop { opacity: 0; }
  .drawer-slide.closing > .drawer-panel { transform: translateX(-100%); }
  @media (prefers-reduced-motion: no-preference) {
    .drawer-slide > div { transition: 200ms cubic-bezier(0.2, 0.6, 0.35, 1); }
    .drawer-slide.closing > div { transition: ${CLOSING_MS}ms cubic-bezier(0.65, 0, 0.35, 1); }
    @starting-style {
      .drawer-slide > .drawer-backdrop { opacity: 0; }
      .drawer-slide > .drawer-panel { transform: translateX(-100%); }
    }
  }
`;
