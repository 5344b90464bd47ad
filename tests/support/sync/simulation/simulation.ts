import assert from "node:assert";
import type { Dice } from "../../walk/dice";
import { inspect, wordsIn } from "../../walk/inspection";
import { SimulatedDevice, wordsOf } from "./device";
import { MemoryWebDav } from "./storage";

/** The three devices, their storage, and the words that they must keep. */
export class Simulation {
  readonly log: string[] = [];
  readonly storage: MemoryWebDav;
  readonly devices: readonly SimulatedDevice[];
  /** The devices on which the author is replacing an item on purpose, with the words that may go. */
  readonly choosing = new Map<SimulatedDevice, (word: string) => boolean>();
  /** Every word that has been on a disk, with the key of its item. */
  private readonly saved = new Map<string, string>();
  private readonly released = new Set<string>();
  private count = 0;

  constructor(readonly dice: Dice) {
    this.storage = new MemoryWebDav(dice, this.log);
    this.devices = ["甲", "乙", "丙"].map((name) => new SimulatedDevice(name, this.storage, dice));
  }

  newWord(): string {
    this.count += 1;
    this.log.push(`  types 〔${this.count}〕`);
    return `〔${this.count}〕`;
  }

  newTitle(): string {
    this.count += 1;
    return `题${this.count}`;
  }

  /** The author has given these words up, so they may be anywhere or nowhere from now on. */
  release(words: readonly string[]): void {
    for (const word of words) this.released.add(word);
  }

  uploadedWordsOf(key: string): readonly string[] {
    return [...this.storage.words].filter((word) => (this.saved.get(word) ?? key) === key);
  }

  async look(device: SimulatedDevice): Promise<void> {
    const gone = await device.look();
    if (gone.length > 0) this.log.push(`  gone from ${device.name}: ${gone}`);
    const isGivenUp = this.choosing.get(device);
    if (isGivenUp) this.release(gone.filter(isGivenUp));
    for (const [key, item] of device.items) {
      assert.match(item.title, /^题/, `${device.name} has a work that nobody made.`);
      for (const word of wordsOf(item)) this.saved.set(word, key);
    }
    for (const word of device.saidWords) this.saved.set(word, "said");
  }

  assertNoWordIsLost(): void {
    const current = new Set(
      this.devices.flatMap(({ words, saidWords }) => [...words, ...saidWords]),
    );
    const lost = [...this.saved.keys()].filter((w) => !current.has(w) && !this.released.has(w));
    assert.deepEqual(lost, [], `No device has ${lost}.`);
  }

  /** What was typed while a request waited is in the editor or on the disk, saved or not. */
  assertKeepsTypedWords(device: SimulatedDevice): void {
    const typed = device.typedDuringRequests;
    device.typedDuringRequests = [];
    if (device.isDead || device.state.phase !== "ready") return;
    const kept = new Set([...device.words, ...this.released, ...wordsIn(device.shownText)]);
    const lost = typed.filter((word) => !kept.has(word));
    assert.deepEqual(lost, [], `${device.name} has dropped ${lost}.`);
  }

  /** Every device shows the same messages in the same sessions. */
  assertChatsAgree(): void {
    const [first, ...others] = this.devices.map(({ chats }) => Object.fromEntries(chats));
    for (const other of others) assert.deepEqual(other, first, "The chats differ.");
  }

  /** By the app's own readers, not by sync's: a word in a file that nothing opens is lost too. */
  async assertShowsItsWords(device: SimulatedDevice): Promise<void> {
    const { placesOfWord } = await inspect(device.app.device.disk);
    const works = [...device.items.values()].filter(({ kind }) => kind !== "model-config");
    const expected = works.flatMap(wordsOf).filter((word) => !this.released.has(word));
    const hidden = [...expected, ...device.saidWords, ...wordsIn(device.shownText)].filter(
      (w) => !placesOfWord.has(w),
    );
    assert.deepEqual(hidden, [], `${device.name} cannot open ${hidden}.`);
  }
}
