// What the walks do around a run of an agent, in a work or in a library.
import assert from "node:assert";
import { isBlocked } from "@/application/busy-flags";
import { modelConfig } from "../models/configs";
import type { ToolCall } from "./scripted-model";
import type { Walker } from "./walker";

/** The tool calls of a run. Each `yield` gives the tool's answer. */
export type Script = Generator<ToolCall | undefined, void, string>;

/** What the author can do between two turns of the model, besides typing. */
interface AuthorActions {
  decide(walker: Walker): Promise<void>;
  stop(): void;
}

export async function ensureModel(walker: Walker): Promise<void> {
  if (Object.values(walker.app.credentialConfiguredByModelId).includes(true)) return;
  walker.model.hasUsedRoot = true; // from now on, the root conversation names a model
  await walker.unlessKilled(walker.app.saveModel(modelConfig("model"), "key"));
}

/** Answers the model's turns until the run has ended. In between, the author goes on working. */
export async function playModel(
  walker: Walker,
  script: Script,
  run: Promise<unknown>,
  { decide, stop }: AuthorActions,
): Promise<void> {
  const { dice, device, agent } = walker;
  let hasEnded = false;
  void run.finally(() => {
    hasEnded = true;
  });
  for (let waits = 0; !hasEnded && !device.isDead; waits += 1) {
    assert(waits < 1000, "The run does not end.");
    const turn = agent.takeTurn();
    if (turn) {
      const { value: call } = script.next(turn.lastMessage);
      if (dice.chance(15)) walker.type();
      if (dice.chance(15)) await decide(walker);
      if (dice.chance(3) && !device.isDead) stop();
      walker.log.push(`  after ${turn.lastMessage.slice(0, 120)}`, `  ${JSON.stringify(call)}`);
      turn.answer(call ?? undefined);
    }
    await walker.wait(dice.pick([0, 20, 600]) ?? 0);
  }
  script.return();
}

/** Sometimes the author types in the midst of a task, at any of its calls to the disk. */
export async function whileTyping<T>(walker: Walker, task: () => Promise<T>): Promise<T> {
  const { device, dice } = walker;
  const { faults } = device;
  const percent = dice.pick([0, 0, 1, 3]) ?? 0;
  let keystrokesLeft = 4;
  device.faults = (call) => {
    const types = dice.chance(percent) && !isBlocked(walker.app, "typing");
    if (types && keystrokesLeft-- > 0) walker.type();
    return faults(call);
  };
  try {
    return await task();
  } finally {
    device.faults = faults;
  }
}
