/** Runs a write of sync inside the gate. */
export type WithSyncWrite = (work: () => Promise<void>) => Promise<void>;
