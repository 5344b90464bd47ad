import { memoryPlatform } from "@/platform/memory/platform";
import { booksOn, newStory, seedOf } from "../tests/support/storage/books";
import type { Bench } from "./run";

const WORKS = 20;

/** What short stories and scripts cost while their author works on one of them. */
const books: Bench = async (compare) => {
  const device = memoryPlatform();
  await device.claimWorkspace();
  const { books, backend, writer } = booksOn(device);
  const { manifest, ...story } = seedOf(newStory());
  const idOf = (n: number) => `book_${n}`;
  for (let n = 0; n < WORKS; n += 1) {
    const initialDocument = { ...story.initialDocument, projectId: idOf(n) };
    await books.create({ ...story, manifest: { ...manifest, id: idOf(n) }, initialDocument });
  }
  const folder = "catalog-projects/books";

  await compare({
    what: `look through ${WORKS} short stories`,
    ours: ["scan", () => books.scan()],
    beside: [
      "only asking the device for changes",
      async () => {
        await backend.list(folder);
        for (let n = 0; n < WORKS; n += 1) {
          await backend.fileVersion(`${folder}/${idOf(n)}/quillmere.json`);
        }
      },
    ],
  });

  const selection = { ...story.initialDocument, projectId: idOf(0) };
  const text = "雨".repeat(5_000);
  let saves = 0;
  await compare({
    what: "save a document of 5,000 characters",
    ours: [
      "writeDocument",
      async () => {
        saves += 1;
        await books.writeDocument(selection, `${text}${saves}`);
      },
    ],
    beside: ["the verified write alone", () => writer.write("copy.md", text)],
  });
};

export default books;
