import assert from "node:assert";
import type { AppState } from "@/application/state";
import { allConversationMessages } from "@/domain/conversation/sessions";
import { DEFAULT_USER_PREFERENCES } from "@/domain/preferences/preferences";
import { LEGACY_PROJECT_ID } from "@/domain/templates/book-template";
import { type Inspection, wordsIn } from "./inspection";

/**
 * - "unsaved": written, or hit by a deletion that was not confirmed. It may be there or not.
 * - "saved": the app showed it as saved. It must be there.
 * - "erased": removed in the editor, which was not yet called saved. It may be there or not.
 * - "deleted": its removal was confirmed. It must never come back.
 * - "released": the author has let a proposal remove it or bring it back. It may be there or not.
 */
export type WordState = "unsaved" | "saved" | "erased" | "deleted" | "released";

interface Word {
  state: WordState;
  /** The work in which it was written; null at the root. */
  readonly projectId: string | null;
}

/** What the app has promised the author. It knows nothing of how anything is stored. */
export class Model {
  /** The titles that each work may have; `undefined` among them if it may be gone. */
  readonly titles = new Map<string, readonly (string | undefined)[]>();
  fontSizes: readonly number[] = [DEFAULT_USER_PREFERENCES.editorFontSize];
  /** Erased in this run of the app: the next "saved" confirms it. */
  beingErased: readonly string[] = [];
  hasUsedRoot = false;
  /** How many words there were when the agent had staged a delete, by the delete's summary. */
  readonly wordCountAtDelete = new Map<string, number>();
  private readonly words = new Map<string, Word>();
  /** The saved words that each applied proposal has removed. */
  private readonly replacedBy = new Map<string, readonly Word[]>();

  get wordCount(): number {
    return this.words.size;
  }

  isSaved(text: string): boolean {
    return this.words.get(text)?.state === "saved";
  }

  isReleased(text: string): boolean {
    return this.words.get(text)?.state === "released";
  }

  newWord(projectId: string | null): string {
    this.hasUsedRoot ||= projectId === null;
    const word = `〔${this.words.size}〕`;
    this.words.set(word, { state: "unsaved", projectId });
    return word;
  }

  mark(words: readonly string[], state: WordState): void {
    for (const text of words) {
      const word = this.words.get(text);
      if (!word || word.state === "deleted" || word.state === "released") continue;
      // An erasure may wait in the journal, and take effect at any later start.
      if (word.state !== "erased" || state === "deleted") word.state = state;
    }
  }

  release(texts: readonly string[]): void {
    for (const text of texts) {
      const word = this.words.get(text);
      if (word) word.state = "released";
    }
  }

  /** A proposal has removed these words, with the author's consent. */
  replace(proposalId: string, isGone: (text: string, number: number) => boolean): void {
    const gone = [...this.words].filter(([text], number) => isGone(text, number));
    const saved = gone.map(([, word]) => word).filter(({ state }) => state === "saved");
    this.replacedBy.set(proposalId, saved);
    this.release(gone.map(([text]) => text));
  }

  /** The proposal is undone: what it removed must be there again. */
  restore(proposalId: string): void {
    for (const word of this.replacedBy.get(proposalId) ?? []) word.state = "saved";
    this.replacedBy.delete(proposalId);
  }

  /** Takes the app at its word: whatever it shows as saved is saved. */
  observe(app: AppState): void {
    if (app.phase !== "ready") return;
    if (app.saveState === "saved") {
      this.mark(this.beingErased, "deleted");
      this.beingErased = [];
    }
    if (app.isSwitchingWorkspace) return; // what is shown may be about to be deleted
    if (app.saveState === "saved") this.mark(wordsIn(app.document), "saved");
    if (app.conversationSaveState === "saved") this.mark(wordsSaid(app), "saved");
    if (!app.libraryWorkspace || app.libraryPending) return;
    if (app.librarySaveState === "saved") this.mark(wordsIn(app.libraryDraft), "saved");
    if (app.libraryConversationSaveState === "saved") {
      this.mark(wordsSaid(app.libraryWorkspace), "saved");
    }
  }

  checkScreen(app: AppState): void {
    if (app.phase !== "ready") return;
    for (const word of [...wordsIn(app.document + app.libraryDraft), ...wordsSaid(app)]) {
      assert(this.words.get(word)?.state !== "deleted", `${word} was deleted and is shown again.`);
    }
  }

  checkDisk({ titles, placesOfWord, foundWords, preferences }: Inspection): void {
    for (const [text, { state, projectId }] of this.words) {
      const works = new Set(placesOfWord.get(text)?.map((place) => place.projectId));
      const isThere = works.size > 0 || foundWords.has(text);
      assert(state !== "saved" || isThere, `${text} was called saved and is lost.`);
      assert(state !== "deleted" || works.size === 0, `${text} was deleted and is back.`);
      assert(works.size <= 1, `${text} is in two works.`);
      for (const work of works) {
        const isHome = work === projectId || (projectId === null && isImported(work));
        assert(isHome, `${text} was written in ${projectId} and is in ${work}.`);
      }
    }
    for (const [projectId, possible] of this.titles) {
      const title = titles.get(projectId);
      assert(possible.includes(title), `${projectId} is "${title}", not one of "${possible}".`);
    }
    assert(
      this.hasUsedRoot || ![...titles.keys()].some(isImported),
      "An untouched root was imported.",
    );
    assert(this.fontSizes.includes(preferences.editorFontSize), "A saved preference is lost.");
  }
}

function wordsSaid({ conversation }: Pick<AppState, "conversation">): readonly string[] {
  return allConversationMessages(conversation).flatMap(({ content }) => wordsIn(content));
}

function isImported(projectId: string | null): boolean {
  return projectId?.startsWith(LEGACY_PROJECT_ID) ?? false;
}
