/**
 * Three whole apps on one storage. Each step is one of `SYNC_ACTIONS` on one device, under a fault of
 * its disk and one of its network; `RUN_FAULTS` has what is wrong for a whole run. Every text that is
 * typed, and every API key, is a numbered word. A word that was ever on a disk must stay in some
 * device's works until the author gives it up. Whatever a sync or a restore replaces must be in that
 * device's history, and stay there if it was never uploaded. What was said in a chat is in no history,
 * so only the author may take it away. An answer to a card may cost only what the card has shown, and
 * some are given long after it. In the end the devices must agree.
 */
import assert from "node:assert";
import { vi } from "vitest";
import { grouped } from "@/domain/core/lists/grouped";
import { sameSyncContent } from "@/domain/sync/content";
import { asksForSide, type SyncIssue } from "@/domain/sync/metadata";
import { NO_FAULTS } from "../../disk/faulty-device";
import { Dice } from "../../walk/dice";
import {
  adopt,
  createEntry,
  createLibrary,
  pauseOnly,
  SYNC_ACTIONS,
  switchConversationsOn,
  type,
  untickLibraries,
} from "./actions";
import { GOOD_NETWORK, type SimulatedDevice } from "./device";
import { DISK_FAULTS, NETWORK_FAULTS, RUN_FAULTS } from "./faults";
import { Simulation } from "./simulation";

/** How often the author picks up a device, for one step or a few. */
const VISITS = 60;

/** Needs fake timers. A failure names the seed and every step that led to it. */
export async function simulateSync(seed: number): Promise<void> {
  vi.clearAllTimers();
  vi.setSystemTime("2026-01-01T08:00:00.000Z");
  const simulation = new Simulation(new Dice(seed));
  try {
    await new SimulationRun(simulation).run();
  } catch (cause) {
    throw new Error(`Run ${seed}: ${cause}\n${simulation.log.join("\n")}`, { cause });
  }
}

class SimulationRun {
  private readonly busy = new Set<SimulatedDevice>();
  /** Thrown inside a delayed request, where the app would take it for a network error. */
  private failure: unknown;

  constructor(private readonly simulation: Simulation) {}

  async run(): Promise<void> {
    const { devices, dice, log, storage } = this.simulation;
    await this.begin();
    const [runFault, { begin, step }] = dice.weighted(RUN_FAULTS);
    log.push(`in this run: ${runFault}`);
    await begin(this.simulation);
    for (let count = 0; count < VISITS; count += 1) {
      const device = dice.pick(devices);
      assert(device);
      do {
        step?.(this.simulation);
        await this.step(device);
        if (this.failure) throw this.failure;
        this.simulation.assertNoWordIsLost();
      } while (dice.chance(40));
    }
    log.push("the faults end");
    storage.hostFault = null;
    storage.deliverLateRequests();
    for (const device of devices) {
      await this.makeReady(device);
      await this.simulation.look(device);
      await pauseOnly(device, this.simulation, []);
    }
    await this.syncQuietly();
    await this.settleIssues();
    for (let round = 0; round < 2; round += 1) {
      for (const device of devices) await switchConversationsOn(device, this.simulation);
      await this.syncQuietly();
    }
    this.simulation.assertChatsAgree();
    for (const device of devices) await this.simulation.assertShowsItsWords(device);
  }

  private async begin(): Promise<void> {
    const { devices, dice } = this.simulation;
    let spaceId: string | null = null;
    for (const { app, name } of devices) {
      await app.start();
      spaceId = await app.join(name, spaceId);
    }
    const [first, second, third] = devices;
    assert(first && second && third);
    await first.app.write("short", this.simulation.newTitle(), "一\n二\n三\n四\n");
    await second.app.write("long", this.simulation.newTitle(), "一\n二\n三\n四\n");
    await createLibrary(third, this.simulation);
    await createEntry(third, this.simulation);
    if (dice.chance(80)) await this.syncQuietly();
  }

  private async step(device: SimulatedDevice): Promise<void> {
    const { dice, log } = this.simulation;
    const [diskFault, disk] = dice.weighted(DISK_FAULTS);
    const [networkFault, network] = dice.weighted(NETWORK_FAULTS);
    const [actionName, action] = dice.weighted(SYNC_ACTIONS);
    const isReady = !device.isDead && device.state.phase === "ready";
    log.push(`${device.name}: ${isReady ? actionName : "start"}; ${diskFault}; ${networkFault}`);
    this.busy.add(device);
    device.setFaults(disk.plan(dice));
    device.network = network.plan(dice, () => this.meanwhile(device));
    await (isReady ? action.run(device, this.simulation) : device.restart());
    // What keeps failing may still do so at the next start, and the author writes on.
    if (dice.chance(5)) await device.restart().then(() => type(device, this.simulation));
    await vi.advanceTimersByTimeAsync(10);
    device.setFaults(NO_FAULTS);
    device.network = GOOD_NETWORK;
    await this.simulation.look(device);
    this.simulation.assertKeepsTypedWords(device);
    this.busy.delete(device);
    if (dice.chance(10)) this.simulation.storage.deliverLateRequests();
  }

  /** While a request waits, the author types on that device, or uses another. */
  private async meanwhile(waiting: SimulatedDevice): Promise<void> {
    const { devices, dice, log } = this.simulation;
    const other = dice.pick(devices.filter((device) => !this.busy.has(device)));
    log.push("meanwhile {");
    const passing = other && dice.chance(50) ? this.step(other) : this.typeOn(waiting);
    await passing.catch((failure) => {
      this.failure ??= failure;
    });
    log.push("}");
  }

  private async typeOn(device: SimulatedDevice): Promise<void> {
    const { app } = device;
    const word = await type(device, this.simulation);
    if (word && app === device.app) device.typedDuringRequests.push(word);
  }

  private async makeReady(device: SimulatedDevice): Promise<void> {
    const { dice, log } = this.simulation;
    // A start that cannot look for an agent's unfinished transactions locks the work until the next.
    const isLocked = () =>
      device.app.request({ operation: "check" }).then(
        () => false,
        ({ cause }: Error) => `${cause}`.includes("编辑已锁定"),
      );
    const isDown = device.isDead || device.state.phase !== "ready";
    if (isDown || dice.chance(50) || (await isLocked())) {
      log.push(`${device.name}: start`);
      await device.restart();
    }
  }

  /** Afterwards the devices hold the same of every item that none of them asks about. */
  private async syncQuietly(): Promise<void> {
    const { devices, log } = this.simulation;
    for (const device of [...devices, ...devices, ...devices]) {
      const { progress } = await device.app.sync();
      log.push(`${device.name}: quiet sync: ${progress.title}`);
      await this.simulation.look(device);
    }
    this.simulation.assertNoWordIsLost();
    const asked = new Set(this.openIssues().map(({ issue }) => issue.key));
    for (const key of new Set(devices.flatMap(({ items }) => [...items.keys()]))) {
      const [first = null, ...others] = devices.map(({ items }) => items.get(key) ?? null);
      const agree = others.every((item) => sameSyncContent(first, item));
      assert(agree || asked.has(key), `The devices differ in ${key}, and none says so.`);
    }
  }

  /** The author can get rid of every issue with the two buttons that it offers. */
  private async settleIssues(): Promise<void> {
    const { dice, log } = this.simulation;
    for (let round = 0; round < 30; round += 1) {
      const open = this.openIssues();
      if (open.length === 0) return;
      for (const asked of grouped(open, ({ issue }) => issue.key).values()) {
        const { device, issue } = dice.pick(asked) ?? assert.fail();
        log.push(`${device.name}: answers ${issue.key} ${issue.message}`);
        await this.answer(device, issue);
      }
      await this.syncQuietly();
    }
    assert.fail("Issues stay open.");
  }

  private async answer(device: SimulatedDevice, issue: SyncIssue): Promise<void> {
    const { key, message, local } = issue;
    if (/重新打开应用|重启应用/.test(message)) return device.restart();
    if (asksForSide(issue)) {
      const isRemote = this.simulation.dice.chance(local === null ? 70 : 30);
      await adopt(device, this.simulation, isRemote ? "remote" : "local", issue);
    }
    // The author is told to untick a library that was deleted, or is about to be.
    const isBound = (one: SyncIssue) => one.key === key && one.reason === "unsupported";
    if (!device.metadata?.pendingIssues.some(isBound)) return;
    const libraries = device.state.catalogLibraries?.materials ?? [];
    const isHere = (id: string) => libraries.some((library) => library.id === id);
    await untickLibraries(device, (id) => key === `material-library:${id}` || !isHere(id));
    await this.simulation.look(device);
  }

  private openIssues() {
    return this.simulation.devices.flatMap((device) =>
      (device.metadata?.pendingIssues ?? []).map((issue) => ({ device, issue })),
    );
  }
}
