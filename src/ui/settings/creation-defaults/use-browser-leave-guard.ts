/** The system's back key is a step of the navigation, which is guarded already. */
export function useBrowserLeaveGuard(_holds: boolean, _onBack: () => void): void {}
