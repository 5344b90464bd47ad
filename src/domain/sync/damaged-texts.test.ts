/*
 * Checks that an open issue from an earlier sync keeps its paths damaged only while its token
 * matches the one built from its key.
 */
import { expect, test } from "vitest";
import { damagedTexts, damagedTextsIssue } from "./damaged-texts";
import type { SyncItem } from "./item";

/**
 * With both collections empty, neither a noted shortening nor typed-over text can affect the
 * result.
 */
const NO_NOTES = { shortened: new Set<string>(), typedOver: new Map(), settled: () => {} };

const novelWith = (text: string): SyncItem => ({
  kind: "long-book",
  id: "novel",
  title: "雪夜",
  files: { "AGENTS.md": text },
});

test("a text that sync has asked about stays damaged until the author answers, whatever it holds by now", () => {
  const [synced, written] = [novelWith("写得冷一些。"), novelWith("新写的规则。")];
  const asked = damagedTextsIssue("long-book:novel", written, ["AGENTS.md"]);
  const another = { ...asked, token: "" };
  expect(damagedTexts(written, synced, NO_NOTES, [asked])).toEqual(["AGENTS.md"]);
  expect(damagedTexts(written, synced, NO_NOTES, [another])).toEqual([]);
});
