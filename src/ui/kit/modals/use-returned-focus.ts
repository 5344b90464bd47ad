/** The phone's screen reader finds its own way back when a layer closes. */
export function useReturnedFocus(_away: boolean): void {}
