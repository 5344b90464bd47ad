import { serializeJson } from "@/domain/core/text/json-text";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import {
  parseLongWorkspaceIndex,
  validateLongWorkspaceIndexSnapshot,
} from "@/domain/novels/rules/index-validation";
import { meanOfTen } from "./compare";
import type { Bench } from "./run";
import { storedNovel } from "./stored-novel";

/** The cost of validating the index of a long novel. */
const novelIndex: Bench = async (compare) => {
  const [novel, short] = [storedNovel(3000), storedNovel(300)];
  const text = serializeJson(novel);
  const { plot } = novel;

  await compare({
    what: "read the index of 3,000 chapters",
    ours: ["read and check it", () => parseLongWorkspaceIndex(JSON.parse(text))],
    beside: ["JSON.parse", () => JSON.parse(text)],
    rounds: 21,
  });
  await compare({
    what: "see whether ten times as many records fit together",
    ours: ["3,000 chapters", () => checkAnew(novel)],
    beside: ["300 chapters", meanOfTen(() => checkAnew(short))],
  });
  await compare({
    what: "check 3,000 chapters after one was renamed",
    ours: [
      "the edited index",
      () => {
        const chapterCards = plot.chapterCards.map((card, i) =>
          i === 1500 ? { ...card, title: "改名" } : card,
        );
        parseLongWorkspaceIndex({ ...novel, plot: { ...plot, chapterCards } });
      },
    ],
    beside: ["JSON.parse", () => JSON.parse(text)],
  });
};

/** Copies the lists, or the memoized rules would skip them. */
function checkAnew(novel: LongWorkspaceIndex): void {
  const plot = Object.fromEntries(
    Object.entries(novel.plot).map(([name, list]) => [name, [...list]]),
  );
  const anew = {
    ...novel,
    bookLine: { ...novel.bookLine },
    plot: { ...novel.plot, ...plot },
    chapters: [...novel.chapters],
    ledger: { ...novel.ledger, commits: [...novel.ledger.commits] },
  };
  validateLongWorkspaceIndexSnapshot(anew, refuse, true);
}

function refuse(_: unknown, message: string): never {
  throw new Error(message);
}

export default novelIndex;
