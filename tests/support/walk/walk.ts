/**
 * A seeded random walk over the whole app: each step is one of `WALK_ACTIONS` under one of
 * `WALK_FAULTS`, and the disk is compared with a model of what the app called saved or deleted.
 * A new feature adds its rows to the actions, and what it stores to `inspect` and `Model`.
 */
import assert from "node:assert";
import { vi } from "vitest";
import { isBlocked } from "@/application/busy-flags";
import { NO_FAULTS } from "../disk/faulty-device";
import { WALK_ACTIONS } from "./actions";
import { Dice } from "./dice";
import { WALK_FAULTS } from "./faults";
import { createLibrary, LIBRARY_ACTIONS } from "./library-actions";
import { LIBRARY_PROPOSAL_ACTIONS } from "./library-proposal-actions";
import { PROPOSAL_ACTIONS, settleProposals } from "./proposal-actions";
import { Walker } from "./walker";

const STEPS = 40;

const WALK_KINDS = {
  alone: { begin: async () => {}, actions: WALK_ACTIONS },
  "with an agent": { begin: openWork, actions: { ...WALK_ACTIONS, ...PROPOSAL_ACTIONS } },
  "with libraries": {
    begin: (walker: Walker) => openWork(walker).then(() => createLibrary(walker)),
    actions: { ...WALK_ACTIONS, ...LIBRARY_ACTIONS, ...LIBRARY_PROPOSAL_ACTIONS },
  },
};

/** Needs fake timers. A failure names the seed and every step that led to it. */
export async function walk(seed: number, kind: keyof typeof WALK_KINDS): Promise<void> {
  vi.clearAllTimers();
  vi.setSystemTime("2026-01-01T08:00:00.000Z");
  const walker = new Walker(new Dice(seed));
  const { log } = walker;
  const { begin, actions } = WALK_KINDS[kind];
  try {
    await begin(walker);
    for (let count = 0; count < STEPS; count += 1) await step(walker, actions);
    log.push("the faults end");
    await assertUsable(walker);
    await walker.restart(NO_FAULTS);
    await walker.checkDisk();
  } catch (cause) {
    throw new Error(`Walk ${seed}: ${cause}\n${log.join("\n")}`, { cause });
  }
}

/** Most steps with an agent need a work; half of these walks get a novel. */
async function openWork(walker: Walker): Promise<void> {
  const workspaceType = walker.dice.pick(["short", "script", "long", "long"] as const) ?? "long";
  await walker.app.initialize();
  await walker.app.createWorkspace({ workspaceType, title: "始" });
  walker.model.titles.set(walker.app.activeDocument?.projectId ?? "no open work", ["始"]);
}

async function step(walker: Walker, actions: typeof WALK_ACTIONS): Promise<void> {
  const { dice, model, log } = walker;
  const [faultName, { plan }] = dice.weighted(WALK_FAULTS);
  const faults = plan(dice);
  walker.device.faults = faults;

  if (walker.device.isDead || walker.app.phase !== "ready") {
    log.push(`start; ${faultName}`);
    if (walker.device.isDead) await walker.restart(faults);
    else await walker.unlessKilled(walker.app.initialize());
  } else {
    const [actionName, { run }] = dice.weighted(actions);
    log.push(`${actionName}; ${faultName}`);
    await run(walker);
  }
  await walker.wait(0);

  const { phase, activeDocument, document, saveState, lastError } = walker.app;
  const shown = [phase, activeDocument?.projectId, activeDocument?.title, document, saveState];
  log.push(`  ${walker.device.isDead ? "killed" : JSON.stringify([...shown, lastError?.message])}`);
  if (walker.device.isDead) return;
  assert(phase !== "ready" || !isBlocked(walker.app, "typing"), "The editor takes no input.");
  model.checkScreen(walker.app);
  if (dice.chance(10)) await walker.checkDisk();
}

/** Once the device works again, the author can decide, save and create without restarting the app. */
async function assertUsable(walker: Walker): Promise<void> {
  walker.device.faults = NO_FAULTS;
  if (walker.device.isDead) await walker.restart(NO_FAULTS);
  await walker.app.initialize();
  walker.type();
  await walker.wait(0); // typing into a locked work starts its recovery
  await settleProposals(walker);
  const created = await walker.app.createWorkspace({ workspaceType: "short", title: "终" });
  assert(created.status === "done", `The app is stuck: ${JSON.stringify(created)}`);
}
