/** Android's screen reader restores its focus itself when a layer closes. */
export function useReturnedFocus(_away: boolean): void {}
