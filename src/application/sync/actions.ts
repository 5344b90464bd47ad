/*
 * Carries out the author's sync requests on a single device sync and keeps `syncStatus` in the
 * store up to date. Quiet requests run at once, while all others run one at a time inside
 * `gate.whileSyncing`. Of these, the ones that read works first flush open edits, and the ones
 * that write run as a batch of the same write gate that the device sync writes through.
 */
import { isSyncPending } from "@/application/busy-flags";
import { EMPTY_AGENT_CENTRAL_STATE } from "@/application/proposals/state";
import { EMPTY_RUN_STATE } from "@/application/runs/state";
import type { QuillmereService } from "@/application/service";
import { syncErrorMessage } from "@/domain/sync/errors";
import type { SyncRequest, SyncResponse } from "@/domain/sync/requests";
import { dispatchSyncRequest } from "./dispatch";
import { SyncWriteGate, type SyncWriteGateOptions } from "./write-gate";

export interface DeviceSyncActions {
  /** Fails with an error whose message is the text for the author. */
  deviceSyncRequest(request: SyncRequest): Promise<SyncResponse>;
}

type DeviceSyncActionsOptions = SyncWriteGateOptions & {
  readonly service: Pick<QuillmereService, "createDeviceSync">;
};

type Operations = readonly SyncRequest["operation"][];

/** These run at any time, also beside another request. */
const QUIET: Operations = ["status", "code", "cancel"];
const WRITING: Operations = ["sync", "restore", "initialize"];
/**
 * An operation in neither list, such as "configure-conversations", still runs exclusively, but
 * without a flush or a batch.
 */
const READING_WORKS: Operations = [...WRITING, "check", "preview-initialization"];

export function createDeviceSyncActions(options: DeviceSyncActionsOptions): DeviceSyncActions {
  const { store, gate, service } = options;
  const { get, set } = store;
  const syncWriteGate = new SyncWriteGate(options);
  const deviceSync = service.createDeviceSync((work) => syncWriteGate.run(work));
  /** Rises when a request begins or ends, so that a late poll never replaces a newer status. */
  let epoch = 0;

  async function runQuietly(request: SyncRequest): Promise<SyncResponse> {
    const begun = epoch;
    const response = await dispatchSyncRequest(deviceSync, request);
    // A poll begun at epoch 0 that answers after a sync has raised it to 1 still returns its
    // response, but leaves the store alone.
    if (response.kind === "status" && epoch === begun) set({ syncStatus: response.status });
    return response;
  }

  async function runExclusively(request: SyncRequest): Promise<SyncResponse> {
    if (isSyncPending(get())) throw new Error("同步正在进行，请稍候。");
    return gate.whileSyncing(async () => {
      epoch += 1;
      let response: SyncResponse | undefined;
      try {
        response = await perform(request);
        return response;
      } finally {
        epoch += 1;
        // After a failure, or a response of another kind, the status is asked for anew, so the
        // store doesn't keep the one from before the request.
        set({
          syncStatus: response?.kind === "status" ? response.status : await deviceSync.status(),
        });
      }
    });
  }

  async function perform(request: SyncRequest): Promise<SyncResponse> {
    const { operation } = request;
    if (READING_WORKS.includes(operation)) await syncWriteGate.flushForReading();
    const dispatch = () => dispatchSyncRequest(deviceSync, request);
    const response = await (WRITING.includes(operation)
      ? syncWriteGate.batch(dispatch, { replacesAll: operation === "initialize" })
      : dispatch());
    const isComplete = response.kind === "status" && response.status.progress.phase === "complete";
    if (operation === "initialize" && isComplete) {
      // Proposals and runs belong to the replaced works. An initialisation that didn't complete
      // leaves them in place.
      set({ ...EMPTY_AGENT_CENTRAL_STATE, ...EMPTY_RUN_STATE });
    }
    return response;
  }

  return {
    deviceSyncRequest: (request) =>
      (QUIET.includes(request.operation) ? runQuietly : runExclusively)(request).catch((cause) => {
        throw new Error(syncErrorMessage(cause), { cause });
      }),
  };
}
