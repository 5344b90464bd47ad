import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeAll, beforeEach, expect, jest } from "@jest/globals";

type Library = typeof import("expo-router/testing-library");
type Role = "button" | "checkbox" | "link" | "menuitem" | "radio" | "switch" | "tab";

process.env.RNTL_SKIP_AUTO_CLEANUP = "true"; // the library is loaded anew with every start

const COMPILE_TIMEOUT_MS = 15 * 60_000;

/** For tests that start the app. */
export function emptyPhoneForEachTest(): void {
  beforeAll(compileApp, COMPILE_TIMEOUT_MS);
  emptyStorageForEachTest();
}

/**
 * Babel compiles a module when it is first loaded. With an empty cache the whole app takes over a
 * minute, and several on a busy machine, which must not count against the first test's limit.
 */
async function compileApp(): Promise<void> {
  jest.useFakeTimers(); // no timer that a module sets may fire
  const routes = require("expo-router/testing-library").getMockContext("src/app");
  for (const route of routes.keys()) routes(route);
  jest.clearAllTimers();
  jest.useRealTimers().resetModules();
}

/** Gives each test an empty folder, and fails it for whatever React or a library complains of. */
export function emptyStorageForEachTest(): void {
  const complaints: unknown[] = [];
  beforeEach(() => {
    process.env.PHONE_DOCUMENTS = mkdtempSync(join(tmpdir(), "quillmere-phone-"));
    for (const level of ["error", "warn"] as const) {
      jest.spyOn(console, level).mockImplementation((...said) => complaints.push(said.join(" ")));
    }
  });
  afterEach(() => {
    jest.clearAllTimers();
    rmSync(documents(), { recursive: true });
    expect(complaints.splice(0)).toEqual([]);
  });
}

const documents = () => process.env.PHONE_DOCUMENTS ?? "";

export function storedTexts(): string[] {
  return readdirSync(documents(), { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => readFileSync(join(entry.parentPath, entry.name), "utf8"));
}

type Drawn = string | null | Drawn[] | { type: string; children: Drawn };

/** Empties the files that match, as a power cut does. */
export function emptyFiles(pattern: RegExp): void {
  const names = readdirSync(documents(), { recursive: true }).map(String);
  const matching = names.filter((name) => pattern.test(name));
  expect(matching).not.toEqual([]);
  for (const name of matching) writeFileSync(join(documents(), name), "");
}

/** A browser shows a text that lies outside every `Text`; a phone does not. */
function looseTexts(drawn: Drawn): string[] {
  if (drawn === null) return [];
  if (typeof drawn === "string") return [drawn];
  if (Array.isArray(drawn)) return drawn.flatMap(looseTexts);
  return drawn.type === "Text" ? [] : looseTexts(drawn.children);
}

/** Starts the app with none of the files that it had. */
export function startOtherPhone() {
  rmSync(documents(), { recursive: true });
  mkdirSync(documents());
  return startApp();
}

/** Starts the app. One that ran before is killed: no timer of it fires and nothing unmounts. */
export async function startApp(initialUrl = "/") {
  jest.useFakeTimers().clearAllTimers();
  jest.resetModules();
  const { act, fireEvent, renderRouter }: Library = require("expo-router/testing-library");
  const { AppState, DeviceEventEmitter, Modal, View } = require("react-native");
  // Nothing is laid out here, and a menu waits for the position of its button.
  View.prototype.measure = (callback: (...frame: number[]) => void) =>
    callback(0, 0, 44, 44, 20, 100);
  const screen = renderRouter("src/app", { initialUrl });
  const wait = async (ms = 300) => {
    await act(() => jest.advanceTimersByTimeAsync(ms));
    expect(looseTexts(screen.toJSON())).toEqual([]);
  };
  const after = async (action: () => unknown) => {
    await act(async () => void action());
    await wait();
  };
  await wait();
  return {
    screen,
    wait,
    press: (name: string | RegExp, role: Role = "button") =>
      after(() => fireEvent.press(screen.getByRole(role, { name }))),
    pressOn: (control: Parameters<typeof fireEvent.press>[0]) =>
      after(() => fireEvent.press(control)),
    type: (label: string | RegExp, text: string) =>
      after(() => fireEvent.changeText(screen.getByLabelText(label), text)),
    /** Reports a screen-sized layout to every view that waits for one, as a popover does. */
    layOut: () =>
      after(() => {
        const layout = { x: 0, y: 0, width: 400, height: 800 };
        for (const view of screen.UNSAFE_queryAllByType(View)) {
          view.props.onLayout?.({ nativeEvent: { layout } });
        }
      }),
    navigate: (path: string) => after(() => require("expo-router").router.navigate(path)),
    pressBack: () =>
      after(() => {
        // An open modal takes the key; the app's handlers don't hear it.
        const modal = screen.UNSAFE_queryAllByType(Modal).at(-1);
        if (modal) modal.props.onRequestClose();
        else DeviceEventEmitter.emit("hardwareBackPress");
      }),
    goToBackground: () =>
      act(async () => {
        for (const [event, listener] of AppState.addEventListener.mock.calls) {
          if (event === "change") listener("background");
        }
      }),
  };
}
