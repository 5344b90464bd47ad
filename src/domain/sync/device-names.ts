import type { SyncMetadata } from "./metadata";
import type { SyncDeviceCommit } from "./remote-records";

/**
 * The devices under names that differ, for the author to read. Every phone is called the same at first:
 * such devices show the end of their id too, by which each can be found in its own list of devices.
 */
export function distinctlyNamedDevices({
  devices,
  deviceId: ownId,
  config,
}: Pick<SyncMetadata, "devices" | "deviceId" | "config">): readonly SyncDeviceCommit[] {
  const names = new Map(devices.map(({ commit }) => [commit.deviceId, commit.deviceName]));
  // This device may not have published anything yet.
  if (config && !names.has(ownId)) names.set(ownId, config.deviceName);
  const taken = [...names.values()];
  return devices.map((device) => {
    const { deviceId, deviceName } = device.commit;
    if (taken.indexOf(deviceName) === taken.lastIndexOf(deviceName)) return device;
    const name = `${deviceName} 尾号${deviceId.slice(-4).toUpperCase()}`;
    return { ...device, commit: { ...device.commit, deviceName: name } };
  });
}
