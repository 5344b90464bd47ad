import { setStringAsync } from "expo-clipboard";
import { getRandomValues, randomUUID } from "expo-crypto";
import { AppState } from "react-native";
import { buildConfiguration } from "@/platform/build-configuration";
import type { Platform, AppState as State } from "@/platform/platform";
import { systemClock } from "@/platform/system-clock";
import { phoneFetch } from "./fetch";
import { PhoneFiles } from "./files";
import { phoneNotes } from "./notes";
import { phoneSecrets } from "./secrets";

export function phonePlatform(): Platform {
  return {
    claimWorkspace: async () => true, // the system runs one instance of an app
    files: new PhoneFiles(),
    notes: phoneNotes,
    secrets: phoneSecrets,
    fetch: phoneFetch,
    random: { uuid: randomUUID, bytes: (count) => getRandomValues(new Uint8Array(count)) },
    clock: systemClock,
    clipboard: { writeText: (text) => setStringAsync(text) },
    lifecycle: {
      get state() {
        return stateOf(AppState.currentState);
      },
      subscribe(listener) {
        const subscription = AppState.addEventListener("change", (to) => listener(stateOf(to)));
        return () => subscription.remove();
      },
    },
    configuration: buildConfiguration(),
  };
}

function stateOf(reported: string): State {
  return reported === "background" || reported === "inactive" ? reported : "active";
}
