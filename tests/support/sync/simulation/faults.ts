import { vi } from "vitest";
import { type CallFault, type FaultPlan, failingReads, NO_FAULTS } from "../../disk/faulty-device";
import type { Dice } from "../../walk/dice";
import { WALK_FAULTS } from "../../walk/faults";
import { GOOD_NETWORK, type NetworkPlan } from "./device";
import type { Simulation } from "./simulation";
import type { HostFault, RequestFault } from "./storage";

const SYNC_FILES = [/device-sync\.json/, /device-sync-intent/, /device-sync-(packs|parts)/];

/** The random walk's faults, and those that reach further into a sync's many file calls. */
export const DISK_FAULTS: typeof WALK_FAULTS = {
  ...WALK_FAULTS,
  "no fault": { weight: 130, plan: () => NO_FAULTS },
  "killed at any call": { weight: 10, plan: (dice) => anyCall(dice, "dies") },
  "any call fails": { weight: 8, plan: (dice) => anyCall(dice, "fails") },
  "killed after a move": {
    weight: 14,
    plan(dice) {
      let left = dice.below(8);
      return ({ name }) => (name === "move" && left-- === 0 ? "dies afterwards" : undefined);
    },
  },
  "reads of one of sync's files fail": {
    weight: 6,
    plan: (dice) => failingReads(dice.pick(SYNC_FILES) ?? /./, 1 + dice.below(4)),
  },
  "the intent is there, but cannot be read": {
    weight: 6,
    plan: () => (call) =>
      call.name === "readText" && call.path.endsWith("sync-intent.json") ? "fails" : undefined,
  },
};

interface NetworkFault {
  readonly weight: number;
  /** `meanwhile` lets something else happen while a request waits. */
  plan(dice: Dice, meanwhile: () => Promise<void>): NetworkPlan;
}

export const NETWORK_FAULTS: Readonly<Record<string, NetworkFault>> = {
  "good network": { weight: 30, plan: () => GOOD_NETWORK },
  "a request never arrives": oneRequest("never arrives"),
  "a request is refused": oneRequest("is refused"),
  "a request loses its answer": oneRequest("loses its answer"),
  "a request is cut": oneRequest("is cut"),
  "a request arrives late": oneRequest("arrives after the app gave up"),
  "requests are delayed": {
    weight: 14,
    plan: (dice, meanwhile) => async () => {
      if (dice.chance(12)) await meanwhile();
      return undefined;
    },
  },
};

interface RunFault {
  readonly weight: number;
  begin(simulation: Simulation): unknown;
  /** Before each step. */
  step?(simulation: Simulation): unknown;
}

/** What is wrong for a whole run. */
export const RUN_FAULTS: Readonly<Record<string, RunFault>> = {
  nothing: { weight: 40, begin: () => {} },
  "the third phone was copied from the first": {
    weight: 15,
    async begin(simulation) {
      const [first, , third] = simulation.devices;
      if (!first || !third) return;
      for (const device of [third, first]) {
        await device.app.sync();
        await simulation.look(device);
      }
      await third.becomeCopyOf(first);
      await simulation.look(third);
    },
  },
  "the clocks jump": { weight: 15, begin: () => {}, step: ({ dice }) => jump(dice) },
  "the storage loses files": host("loses a file"),
  "the storage damages files": host("damages a file"),
  "the storage brings back old heads": host("brings back an old head"),
  "the storage answers with old heads": host("answers with an old head"),
  "the storage lists too little": host("lists too little"),
};

function host(fault: HostFault): RunFault {
  return {
    weight: 8,
    begin({ storage }) {
      storage.hostFault = fault;
    },
  };
}

const HOUR = 3_600_000;

function jump(dice: Dice): void {
  if (!dice.chance(30)) return;
  const by = dice.pick([-1, 24, -24, 400 * 24, -400 * 24]) ?? 0;
  vi.setSystemTime(Math.max(Date.parse("2020-01-01"), Date.now() + by * HOUR));
}

function anyCall(dice: Dice, fault: CallFault): FaultPlan {
  let left = dice.below(1 + dice.below(1500));
  return () => (left-- === 0 ? fault : undefined);
}

/** Half of the time an upload, since those are few and decide the most. */
function oneRequest(fault: RequestFault): NetworkFault {
  return {
    weight: 4,
    plan(dice) {
      const isUpload = dice.chance(50);
      let left = dice.below(isUpload ? 3 : 20);
      return async (method) =>
        (!isUpload || method === "PUT") && left-- === 0 ? fault : undefined;
    },
  };
}
