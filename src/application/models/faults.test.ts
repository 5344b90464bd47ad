/*
 * Replays several model changes on an in-memory device and breaks them at one call of the file
 * store or key store after another, to check that no attempt leaves a half-made change. `play`
 * does the work: it sets up two models, arms a fault, makes the change, then starts a second app
 * from the disk as a power cut would leave it. A run without a fault supplies both the expected
 * end state and the list of calls to break. The first test compares whole states and looks for
 * leaked keys, while the second compares only which key goes with which address.
 */
import { inspect } from "node:util";
import { afterEach, expect, test, vi } from "vitest";
import { composeApp } from "@/application/compose";
import type { Outcome } from "@/application/outcome";
import type { AppActions, AppStore } from "@/application/store";
import { providerPreset } from "@/domain/models/providers";
import { MemoryDisk } from "@/platform/memory/files";
import { memoryPlatform } from "@/platform/memory/platform";
import type { Platform } from "@/platform/platform";
import { apiKeySecureStoreKey } from "@/storage/models/key-store";
import { doneValue } from "../../../tests/support/apps/outcome";
import { batchOf, modelConfig } from "../../../tests/support/models/configs";
import { storageOn, textsIn } from "../../../tests/support/storage/files";

type Change = (app: AppActions) => Promise<Outcome>;

interface Fault {
  /**
   * Counted from 1, starting with the first call after `arm`.
   */
  readonly call: number;
  /** "killed": this call and all later ones fail without an effect. */
  readonly when: "before" | "after" | "killed";
}

/**
 * Each change starts from saved models "a" and "b", so saving "a" edits a model that exists and
 * saving "c" adds one.
 */
const CHANGES: Record<string, Change> = {
  "adding a model": (app) => app.saveModel(modelConfig("c"), "sk-new"),
  "moving a model to another provider": (app) =>
    app.saveModel(modelConfig("a", providerPreset("openai")), "sk-new"),
  "moving a model to a provider without keys": (app) =>
    app.saveModel(modelConfig("a", providerPreset("ollama"))),
  "saving a batch": (app) => app.saveModel(modelConfig("a"), "sk-new", batchOf("a", "x", "b")),
  "moving a model with one picked there": (app) =>
    app.saveModel(modelConfig("a", providerPreset("openai")), "sk-new", batchOf("x", "y")),
  "deleting a model": (app) => app.deleteModel("a"),
  "changing the default": (app) => app.setDefaultModel("b"),
};

afterEach(() => void vi.restoreAllMocks());

test.each(Object.entries(CHANGES))(
  "%s happens whole or not at all, whichever call of the disk or the key store fails",
  async (_, change) => {
    // The spies go in before the first run, so that the check at the end covers what was logged in
    // each run of this test.
    const logs = (["log", "info", "warn", "error"] as const).map((level) =>
      vi.spyOn(console, level),
    );
    // A change that touches nothing gives the state to expect when a failed attempt leaves no
    // trace.
    const before = await play(async () => ({ status: "busy" }));
    const after = await play(change);
    // Without a visible difference between the two states, the checks below would pass for a
    // change that does nothing.
    expect(after.stored).not.toEqual(before.stored);
    // The calls of the run without a fault set the range: with 5 recorded calls, the change is
    // played 10 more times, with each call failing once before and once after its effect.
    for (const [index, call] of after.calls.entries()) {
      for (const when of ["before", "after"] as const) {
        const { outcome, stored, shown, visible } = await play(change, { call: index + 1, when });
        const place = `failing ${when} ${index + 1}. ${call}`;
        // A reported success must have stored the new state. Any other outcome may leave either
        // state, since a call that fails after its effect can come when the change has already
        // landed.
        const allowed = outcome.status === "done" ? [after.stored] : [before.stored, after.stored];
        expect(allowed, place).toContainEqual(stored);
        // The running app must show what a restart would load, or the author would see a state
        // that is gone the next time.
        expect(shown, place).toEqual(stored.models);
        expect(visible, place).not.toContain("sk-");
        if (outcome.status === "failed") expect(outcome.error.code, place).toBe("storage");
      }
    }
    expect(
      inspect(
        logs.map(({ mock }) => mock.calls),
        { depth: null },
      ),
    ).not.toContain("sk-");
  },
);

test.each(Object.entries(CHANGES))(
  "%s leaves no key with another service's address, wherever the app is killed",
  async (_, change) => {
    const before = await play(async () => ({ status: "busy" }));
    const after = await play(change);
    // A mixture, such as the old key with the new address, is in neither list and so fails the
    // test.
    const allowed = [...pairsOf(before.stored), ...pairsOf(after.stored)];
    for (const [index, call] of after.calls.entries()) {
      const { stored } = await play(change, { call: index + 1, when: "killed" });
      for (const pair of pairsOf(stored)) expect(allowed, `killed at ${call}`).toContain(pair);
    }
  },
);

/** Each saved key with the address that it would be sent to. */
function pairsOf({ models, keys }: Awaited<ReturnType<typeof play>>["stored"]): string[] {
  // A model without a saved key yields no pair, so losing a key in a kill is allowed here.
  return models.modelSettings.models.flatMap(({ id, baseUrl }) => {
    const key = keys[apiKeySecureStoreKey(id)];
    return key ? [`${key} to ${baseUrl}`] : [];
  });
}

/** Makes the change on a device with the models "a" and "b", then starts the app again. */
async function play(change: Change, fault?: Fault) {
  const disk = new MemoryDisk();
  const { device, calls, arm } = failing(memoryPlatform({ disk }));
  const app = composeApp(device);
  await app.getState().initialize();
  for (const id of ["a", "b"])
    doneValue(await app.getState().saveModel(modelConfig(id), `sk-${id}`));
  // Armed only after the setup, so that call 1 is the first call of the change itself.
  arm(fault);
  const outcome = await change(app.getState());

  const next = memoryPlatform({ disk: disk.afterPowerCut() });
  await next.claimWorkspace();
  const files = await textsIn(storageOn(next).backend);
  // `next` has claimed the workspace already, in order to read the files, so the app is simply
  // told that it holds the claim.
  const restarted = composeApp({ ...next, claimWorkspace: async () => true });
  await restarted.getState().initialize();
  return {
    outcome,
    calls,
    shown: modelsOf(app),
    stored: { models: modelsOf(restarted), keys: Object.fromEntries(disk.secrets) },
    visible: JSON.stringify([files, [...disk.notes], outcome, app.getState()]),
  };
}

function modelsOf(app: AppStore) {
  // The switching flag is compared too: one left on after a failure would differ from the freshly
  // started app.
  const { modelSettings, credentialConfiguredByModelId, isSwitchingWorkspace } = app.getState();
  return { modelSettings, credentialConfiguredByModelId, isSwitchingWorkspace };
}

/** Fails one call, reads included, with an error that quotes its arguments. */
function failing(platform: Platform) {
  const calls: string[] = [];
  let fault: Fault | undefined;
  const watched = <T extends object>(facility: T): T =>
    new Proxy(facility, {
      // Every property is answered with an async function, so the wrapped facilities can have
      // methods only, and a throw below reaches the caller as a rejection.
      get:
        (target, name: string & keyof T) =>
        async (...args: unknown[]) => {
          // `push` returns the new length, which is the number of this call: the third call gets 3
          // and is compared with `fault.call`.
          const when = calls.push(`${name} ${args[0]}`) === fault?.call ? fault.when : undefined;
          if (fault?.when === "killed" && calls.length >= fault.call) throw new Error("killed");
          // For "before" the `||` stops at `true` and the real method never runs. For "after" it
          // runs to its end, and the error follows although the effect is in place.
          const result =
            when === "before" || (await Reflect.apply(target[name] as () => unknown, target, args));
          // Joining the arguments puts a key being saved into the message, so an app that passes
          // the raw message on would fail the search for "sk-".
          if (when) throw new Error(`密钥 ${args}`);
          return result;
        },
    });
  return {
    device: { ...platform, files: watched(platform.files), secrets: watched(platform.secrets) },
    calls,
    arm(next?: Fault) {
      // Emptied in place, because `play` holds this same array and returns it.
      calls.length = 0;
      fault = next;
    },
  };
}
