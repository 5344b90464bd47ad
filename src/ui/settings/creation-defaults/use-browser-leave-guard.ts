/** Nothing to do: Android's back key goes through the navigator, which is guarded already. */
export function useBrowserLeaveGuard(_enabled: boolean, _onBack: () => void): void {}
