import { jest } from "@jest/globals";

jest.mock("../../../node_modules/expo-file-system/src/ExpoFileSystem", () => ({
  __esModule: true,
  default: require("./native-files").fileSystem(),
}));
jest.mock("../../../node_modules/expo-file-system/src/legacy/ExponentFileSystem", () => ({
  __esModule: true,
  default: require("./native-files").legacyFileSystem(),
}));
jest.unmock("expo-file-system/legacy");

jest.mock("expo-document-picker/build/ExpoDocumentPicker", () => ({
  __esModule: true,
  default: require("./native-pickers").documentPicker,
}));
jest.mock("../../../node_modules/expo-image-picker/src/ExponentImagePicker", () => ({
  __esModule: true,
  default: require("./native-pickers").imagePicker,
}));
jest.mock("../../../node_modules/expo-image-manipulator/src/NativeImageManipulatorModule", () => ({
  __esModule: true,
  default: require("./native-pickers").imageManipulator,
}));
jest.mock("../../../node_modules/expo-sharing/build/SharingNativeModule", () => ({
  __esModule: true,
  default: require("./native-sharing").sharing,
}));
// These are looked up by name, in the registry that the preset has installed.
Object.assign(globalThis.expo.modules, {
  ExpoNavigationBar: { setHidden: jest.fn(), setStyle: jest.fn() },
  QuillmereFileFlusher: require("./native-files").fileFlusher,
  QuillmereJpegWriter: require("./native-pickers").jpegWriter,
});

// A build runs app.config.js once; here it runs at every start, over the test's environment.
jest.mock("expo-constants", () => {
  const actual = jest.requireActual<typeof import("expo-constants")>("expo-constants");
  const config = {
    ...actual.default.expoConfig,
    version: require("../../../app.json").expo.version,
  };
  const expoConfig = require("../../../app.config")({ config });
  return { ...actual, __esModule: true, default: { ...actual.default, expoConfig } };
});

const mockSecrets = new Map<string, string>();
jest.mock("expo-secure-store/build/ExpoSecureStore", () => ({
  __esModule: true,
  default: {
    getValueWithKeyAsync: async (name: string) => mockSecrets.get(name) ?? null,
    setValueWithKeyAsync: async (secret: string, name: string) => mockSecrets.set(name, secret),
    deleteValueWithKeyAsync: async (name: string) => mockSecrets.delete(name),
  },
}));
jest.mock("expo-crypto", () => ({
  CryptoDigestAlgorithm: { SHA256: "SHA-256" },
  digest: async (algorithm: string, bytes: Uint8Array) =>
    Uint8Array.from(require("node:crypto").createHash(algorithm).update(bytes).digest()).buffer,
  randomUUID: () => require("node:crypto").randomUUID(),
  getRandomValues: (bytes: Uint8Array) => require("node:crypto").randomFillSync(bytes),
}));
jest.mock("react-native-worklets", () => require("react-native-worklets/src/mock"));
jest.mock("react-native-keyboard-controller", () =>
  require("react-native-keyboard-controller/jest"),
);
jest.mock(
  "react-native-safe-area-context",
  () => require("react-native-safe-area-context/jest/mock").default,
);
jest.mock("react-native/Libraries/Components/TextInput/TextInput", () => {
  const field = jest.requireActual<{ default: { prototype: object } }>(
    "@react-native/jest-preset/jest/mocks/TextInput",
  ).default;
  Object.assign(field.prototype, { setSelection: jest.fn() }); // the preset leaves it out
  return { __esModule: true, default: field };
});
