import { readFileSync } from "node:fs";
import { expect } from "vitest";
import { samplePath } from "../samples";

export interface SampleDocument {
  readonly name: string;
  readonly bytes: Uint8Array<ArrayBuffer>;
  /** Phrases in this order, exactly once, and nowhere. */
  readonly contains?: readonly string[];
  readonly once?: readonly string[];
  readonly lacks?: readonly string[];
  readonly pagesWithoutText?: readonly number[];
  readonly refusal: string | undefined;
}

export function sampleDocuments(names = /./): SampleDocument[] {
  const expected: {
    refusals: Record<string, string>;
    files: Record<string, { refused?: string }>;
    next?: Record<string, { refused?: string }>;
  } = JSON.parse(readFileSync(samplePath("documents", "expected.json"), "utf8"));
  return Object.entries({ ...expected.files, ...expected.next })
    .filter(([name]) => names.test(name))
    .map(([name, file]) => ({
      ...file,
      name,
      bytes: new Uint8Array(readFileSync(samplePath("documents", name))),
      refusal: file.refused && expected.refusals[file.refused],
    }));
}

export async function expectSampleOutcome(
  sample: SampleDocument,
  read: () => string | Promise<string>,
): Promise<void> {
  if (sample.refusal) return expect((async () => read())()).rejects.toThrow(sample.refusal);
  const text = await read();
  let rest = text;
  for (const phrase of sample.contains ?? []) {
    expect(rest).toContain(phrase);
    rest = rest.slice(rest.indexOf(phrase) + phrase.length);
  }
  for (const phrase of sample.once ?? []) expect(text.split(phrase)).toHaveLength(2);
  for (const phrase of sample.lacks ?? []) expect(text).not.toContain(phrase);
  const marked = [...text.matchAll(/\[第 (\d+) 页未提取到文字/g)].map(([, page]) => Number(page));
  expect(marked).toEqual(sample.pagesWithoutText ?? []);
}
