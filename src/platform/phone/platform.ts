/*
 * Builds the phone's `Platform` from Expo modules and the adapters in this folder. One
 * `PhoneFiles` object serves as both `files` and `binaryFiles`, so texts and bytes go through the
 * same instance. Optional background execution is asked for once, before the object is built, and
 * its key is left out altogether when the answer is falsy.
 */
import { setStringAsync } from "expo-clipboard";
import { CryptoDigestAlgorithm, digest, getRandomValues, randomUUID } from "expo-crypto";
import { AppState } from "react-native";
import { buildConfiguration } from "@/platform/build-configuration";
import { pdfJsExtractor } from "@/platform/pdf/extractor";
import type { Platform, AppState as State } from "@/platform/platform";
import { systemClock } from "@/platform/system-clock";
import { phoneBackgroundExecution } from "./background-execution";
import { phoneFetch } from "./fetch";
import { PhoneFiles } from "./files";
import { phoneNotes } from "./notes";
import { phonePickers } from "./pickers";
import { phoneSecrets } from "./secrets";
import { phoneSharing } from "./sharing";

export function phonePlatform(): Platform {
  const backgroundExecution = phoneBackgroundExecution();
  const files = new PhoneFiles();
  return {
    claimWorkspace: async () => true, // the system runs one instance of an app
    files,
    binaryFiles: files,
    pickers: phonePickers,
    sharing: phoneSharing,
    notes: phoneNotes,
    secrets: phoneSecrets,
    fetch: phoneFetch,
    random: { uuid: randomUUID, bytes: (count) => getRandomValues(new Uint8Array(count)) },
    digests: {
      // On bytes, since `digestStringAsync` stops at the first U+0000.
      sha256: async (bytes) => new Uint8Array(await digest(CryptoDigestAlgorithm.SHA256, bytes)),
    },
    pdfExtractor: pdfJsExtractor,
    clock: systemClock,
    clipboard: { writeText: (text) => setStringAsync(text) },
    lifecycle: {
      // A getter, so each read asks React Native anew; a plain property would keep the state from
      // the moment the platform was built.
      get state() {
        return stateOf(AppState.currentState);
      },
      subscribe(listener) {
        const subscription = AppState.addEventListener("change", (to) => listener(stateOf(to)));
        return () => subscription.remove();
      },
    },
    configuration: buildConfiguration(),
    ...(backgroundExecution && { backgroundExecution }),
  };
}

/**
 * Whatever is neither of the two names, such as React Native's "unknown", counts as "active".
 */
function stateOf(reported: string): State {
  return reported === "background" || reported === "inactive" ? reported : "active";
}
