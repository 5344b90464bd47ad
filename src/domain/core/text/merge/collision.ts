/** How a change meets what was changed since. */
export interface Collision {
  /** Whether that is in the same paragraphs. The author has to see the result before it is written. */
  readonly collides: boolean;
  /** Whether the change also takes the place of what was written there, and doesn't only stand beside it. */
  readonly replaces: boolean;
}

export const NO_COLLISION: Collision = { collides: false, replaces: false };

/** Once the author has confirmed a collision, what was typed on beside the change asks nothing again. */
export function needsConfirmation(
  { collides, replaces }: Collision,
  wasConfirmed: boolean,
): boolean {
  return wasConfirmed ? replaces : collides;
}

export function anyCollision(collisions: readonly Collision[]): Collision {
  return {
    collides: collisions.some(({ collides }) => collides),
    replaces: collisions.some(({ replaces }) => replaces),
  };
}
