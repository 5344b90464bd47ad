/*
 * Turns one sync request into one call on the device's sync service and wraps the result in a
 * response marked by `kind`. Operations that yield a status share one helper; the others build
 * their own response.
 */
import { parse } from "@/domain/core/schema";
import { type SyncRequest, type SyncResponse, syncRequestSchema } from "@/domain/sync/requests";
import type { SyncStatus } from "@/domain/sync/status";
import type { DeviceSyncService } from "@/services/sync/service";

/** Validates a request, and calls the one operation that it names. */
export async function dispatchSyncRequest(
  service: DeviceSyncService,
  unchecked: SyncRequest,
): Promise<SyncResponse> {
  // The switch reads the parsed request, so a value that fails the schema reaches no service call.
  // Each case returns and there is no default, which lets strict type checking point out an
  // operation that has no case.
  const request = parse(syncRequestSchema, unchecked);
  switch (request.operation) {
    case "status":
      return statusResponse(service.status());
    case "check":
      return statusResponse(service.check());
    case "connect":
      return { kind: "spaces", spaces: await service.connect(request.config, request.password) };
    case "join":
      return statusResponse(service.join(request.spaceId, request.name));
    case "configure":
      return statusResponse(service.configure(request.config));
    case "configure-conversations":
      return statusResponse(service.configureConversations(request.keys));
    case "code":
      return { kind: "code", code: await service.joinCode() };
    case "sync": {
      const { resolutions, confirmFirst, direction, adoption } = request;
      return statusResponse(service.sync(resolutions, confirmFirst, direction, adoption));
    }
    case "restore":
      return statusResponse(service.restore(request.historyId));
    case "preview-initialization": {
      const preview = await service.previewInitialization(request.deviceId);
      return { kind: "initialization-preview", preview };
    }
    case "initialize":
      return statusResponse(service.initializeFromRemote(request.token));
    case "cancel":
      // The reply is sent without awaiting anything, so it doesn't tell that a running sync has
      // already ended.
      service.cancel();
      return { kind: "cancelled" };
  }
}

/**
 * Takes the promise itself, so a failure of the service rejects the response too.
 */
async function statusResponse(status: Promise<SyncStatus>): Promise<SyncResponse> {
  return { kind: "status", status: await status };
}
