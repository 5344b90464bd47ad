import { vi } from "vitest";
import { composeApp } from "@/application/compose";
import { openLibrarySelection } from "@/application/libraries/state";
import type { Outcome } from "@/application/outcome";
import type { AppStore } from "@/application/store";
import { isRead } from "@/domain/conversation/conversation";
import { conversationSessions } from "@/domain/conversation/sessions";
import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import type { MemoryDisk } from "@/platform/memory/files";
import type { Random } from "@/platform/platform";
import { type FaultPlan, FaultyDevice } from "../disk/faulty-device";
import type { Dice } from "./dice";
import {
  holdsFoundText,
  INSTANT_DIGESTS,
  inspect,
  OVERVIEW_ID,
  type Place,
  ROOT_DOCUMENT_ID,
  wordsIn,
} from "./inspection";
import { Model } from "./model";
import { continued, sentenceAround } from "./prose";
import { ScriptedModel } from "./scripted-model";

export interface WalkAction {
  readonly weight: number;
  /** Does nothing where it does not apply. Whatever it awaits of the app goes through `unlessKilled`. */
  run(walker: Walker): Promise<unknown>;
}

/** The app on its device, and the model of it, as the actions of a walk use them. */
export class Walker {
  readonly model = new Model();
  /** Every step so far, for the message of a failed walk. */
  readonly log: string[] = [];
  device = new FaultyDevice();
  agent = new ScriptedModel();
  store: AppStore;
  private titleCount = 0;

  constructor(readonly dice: Dice) {
    this.store = this.launch();
  }

  get app() {
    return this.store.getState();
  }

  /** Kills the app in this instant and starts it again, perhaps on a disk with a damaged file. */
  async restart(faults: FaultPlan, damage = async (_disk: MemoryDisk) => {}): Promise<void> {
    vi.clearAllTimers();
    this.device = this.device.restarted();
    await this.device.platform.claimWorkspace();
    await damage(this.device.disk);
    this.device.faults = faults;
    this.model.beingErased = [];
    this.agent = new ScriptedModel();
    this.store = this.launch();
    await this.unlessKilled(this.app.initialize());
  }

  /** Undefined when the app is killed before the task ends. */
  unlessKilled<T>(task: Promise<T>): Promise<T | undefined> {
    return Promise.race([task, this.device.death.then(() => undefined)]);
  }

  async wait(ms: number): Promise<void> {
    await vi.advanceTimersByTimeAsync(ms);
  }

  get shownText(): string {
    return this.app.libraryWorkspace ? this.app.libraryDraft : this.app.document;
  }

  /** Adds to the open document: a sentence at one of its ends, or prose anywhere in it. */
  type(): void {
    if (this.device.isDead) return;
    const { dice, shownText: text } = this;
    const { libraryWorkspace, updateLibraryDocument, updateDocument } = this.app;
    const sentence = () => sentenceAround(dice, this.newWord());
    const typed = dice.pick([
      () => text + sentence(),
      () => `${text}\n\n${sentence()}`,
      () => `${sentence()}\n\n${text}`,
      () => continued(dice, text, () => this.newWord()),
    ]);
    (libraryWorkspace ? updateLibraryDocument : updateDocument)(typed?.() ?? text);
  }

  newWord(): string {
    const libraryId = openLibrarySelection(this.app)?.libraryId;
    return this.model.newWord(libraryId ?? this.app.activeDocument?.projectId ?? null);
  }

  newTitle(): string {
    this.titleCount += 1;
    return `题${this.titleCount}`;
  }

  get works(): readonly WorkspaceTreeNode[] {
    return this.app.workspaceTrees.filter((tree) => !holdsFoundText(tree));
  }

  /** Mostly the open work, since a change of that one has the most to break. */
  pickWork(matches: (work: WorkspaceTreeNode) => boolean = () => true) {
    const works = this.works.filter(matches);
    const open = works.find(({ projectId }) => projectId === this.app.activeDocument?.projectId);
    return open && this.dice.chance(70) ? open : this.dice.pick(works);
  }

  /** Runs an action that deletes some places for good, and tells the model how it ended. */
  async deleting(isDoomed: (place: Place) => boolean, action: () => Promise<Outcome<unknown>>) {
    const words = await this.wordsOnlyIn(isDoomed);
    const outcome = await this.unlessKilled(action());
    this.model.mark(words, outcome?.status === "done" ? "deleted" : "unsaved");
    if (!this.device.isDead) this.model.observe(this.app);
    return outcome;
  }

  /** The words, on disk or on the screen, that have no copy outside the given places. */
  async wordsOnlyIn(matches: (place: Place) => boolean): Promise<readonly string[]> {
    const places = new Map((await this.checkDisk()).placesOfWord);
    const { activeDocument, document, conversation } = this.app;
    const projectId = activeDocument?.projectId ?? null;
    const addShown = (text: string, id: string) => {
      for (const word of wordsIn(text)) {
        // The inspection has imported the root, which the running app still shows.
        if (!places.has(word) || projectId === null) places.set(word, [{ projectId, id }]);
      }
    };
    addShown(document, activeDocument?.documentId ?? ROOT_DOCUMENT_ID);
    for (const { id, messages } of conversationSessions(conversation).filter(isRead)) {
      addShown(messages.map(({ content }) => content).join(), id);
    }
    const library = openLibrarySelection(this.app);
    if (library) {
      const place = { projectId: library.libraryId, id: library.entryId ?? OVERVIEW_ID };
      for (const word of wordsIn(this.app.libraryDraft)) places.set(word, [place]);
    }
    return [...places].filter(([, all]) => all.every(matches)).map(([word]) => word);
  }

  async checkDisk() {
    const found = await inspect(this.device.disk);
    this.model.checkDisk(found);
    return found;
  }

  private launch(): AppStore {
    const { device, model } = this;
    const store = composeApp({
      ...device.platform,
      random: seededRandom(this.dice),
      digests: INSTANT_DIGESTS,
      fetch: this.agent.fetch,
    });
    store.subscribe((state) => {
      if (!device.isDead) model.observe(state);
    });
    return store;
  }
}

export function seededRandom(dice: Dice): Random {
  return {
    uuid: () => `00000000-0000-4000-8000-${`${dice.below(1e9)}`.padStart(12, "0")}`,
    bytes: (count) => Uint8Array.from({ length: count }, () => dice.below(256)),
  };
}
