/** Planning is pure: ids and the time come from its caller. */
export interface PlanningContext {
  /** A new stable id that begins with the prefix and an underscore. */
  createId(prefix: string): string;
  /** An ISO timestamp. */
  now(): string;
}
