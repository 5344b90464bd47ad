import { expect, test } from "vitest";
import { Dice } from "../../../../../tests/support/walk/dice";
import { wordsIn } from "../../../../../tests/support/walk/inspection";
import { continued } from "../../../../../tests/support/walk/prose";
import { mergeChange, mergeTyping } from "./change";

// QUILLMERE_MERGES=10000 runs a longer version.
const COUNT = Number(process.env.QUILLMERE_MERGES ?? 1500);

test.each([false, true])(
  "no sentence is lost, doubled or brought back unseen when two sides edit a text (moving: %s)",
  (mayMove) => {
    let merges = 0;
    let returned = 0;
    for (let seed = 1; seed <= COUNT; seed += 1) {
      const dice = new Dice(seed);
      let words = 0;
      const newWord = () => `〔${words++}〕`;
      const edited = (text: string) => {
        const paragraphs = continued(dice, text, newWord).split("\n\n");
        const any = () => dice.below(paragraphs.length);
        if (dice.chance(40)) paragraphs.splice(any(), 1);
        if (mayMove && dice.chance(40)) paragraphs.splice(any(), 0, ...paragraphs.splice(any(), 1));
        return paragraphs.join("\n\n");
      };
      let before = "";
      for (let part = 0; part < 4; part += 1) before = continued(dice, before, newWord);
      const [after, current] = [edited(before), edited(before)];
      const { text, collides } = mergeChange(before, after, current);
      const typed = mergeTyping(before, after, current);

      const [old, own, others] = [before, after, current].map((side) => new Set(wordsIn(side)));
      const kept = wordsIn(before).filter((word) => own?.has(word) && others?.has(word));
      const added = wordsIn(after + current).filter((word) => !old?.has(word));
      const shown = [`seed ${seed}`, before, after, current, text].join("\n——\n");
      if (!collides) {
        merges += 1;
        expect(wordsIn(text).toSorted(), shown).toEqual([...kept, ...added].toSorted());
      } else if (!mayMove) {
        expect(wordsIn(text), shown).toEqual(expect.arrayContaining(kept));
        if (wordsIn(text).some((word) => old?.has(word) && !kept.includes(word))) returned += 1;
      }
      expect(wordsIn(typed), `${shown}\n——\n${typed}`).toEqual(
        expect.arrayContaining([...(mayMove ? [] : kept), ...added]),
      );
    }
    expect(merges).toBeGreaterThan(COUNT / 4);
    // Now and then a new sentence ends like the removed one, and passes for its correction.
    expect(returned).toBeLessThan(COUNT / 1000);
  },
);
