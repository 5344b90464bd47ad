/*
 * Keeps secrets in Expo's secure store, passing the same access option to all three calls, so that
 * an entry is readable while the device is unlocked.
 */
import {
  deleteItemAsync,
  getItemAsync,
  setItemAsync,
  WHEN_UNLOCKED_THIS_DEVICE_ONLY,
} from "expo-secure-store";
import type { SecretStore } from "@/platform/platform";

const ACCESS = { keychainAccessible: WHEN_UNLOCKED_THIS_DEVICE_ONLY };

export const phoneSecrets: SecretStore = {
  get: (name) => getItemAsync(name, ACCESS),
  set: (name, secret) => setItemAsync(name, secret, ACCESS),
  delete: (name) => deleteItemAsync(name, ACCESS),
};
