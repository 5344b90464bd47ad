import { jest } from "@jest/globals";
import { removeWhatThePhoneLacks } from "../../support/phone-engine";

removeWhatThePhoneLacks();
for (const name of ["Atomics", "FinalizationRegistry", "WebAssembly"]) {
  Reflect.deleteProperty(globalThis, name);
}

// React Native's own signals, which have neither `reason` nor `throwIfAborted`.
const { AbortController, AbortSignal } = require("abort-controller/dist/abort-controller");
require("expo/src/winter/AbortSignal").installAbortSignalPatch(AbortSignal);
Object.assign(globalThis, { AbortController, AbortSignal });

// The app's real entry loads the polyfills; the tests mount the routes themselves.
jest.mock("expo-router/entry", () => ({}));
require(`../../../${require("../../../package.json").main}`);
